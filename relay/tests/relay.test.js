// Runs the relay between a phone and a tool that the tests play.
'use strict';
const assert = require('node:assert/strict');
const fs = require('node:fs');
const { describe, it } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const {
  BINARY, CLOSE, LOCAL, PING, Phone, TEXT, Tool, freePort, listen, messageFrame, startRelay, stopped, textFrame,
  textOf,
} = require('./peers.js');

// A relay with both sides connected.
async function connected(t) {
  const phones = await listen(t, LOCAL, Phone);
  const tools = await listen(t, LOCAL, Tool);
  const relay = startRelay(t, [`--usbport=${phones.port}`, `--wsurl=ws://127.0.0.1:${tools.port}/`]);
  const [phone, tool] = await Promise.all([phones.connections.next(), tools.connections.next()]);
  return { phone, phones, relay, tool, tools };
}

describe('the relay', { concurrency: true, timeout: 600_000 }, () => {
  it('carries messages in both directions', async (t) => {
    const { phone, phones, relay, tool } = await connected(t);
    await relay.logs(`got usb port ${phones.port}`);
    await relay.logs('usb connecting');
    assert.match(tool.request, /^Sec-WebSocket-Protocol: client$/im);

    phone.send('00000001 00000065 00000000 00000007 00000003616263');
    assert.deepEqual(await textOf(tool), [TEXT, 'abc']);
    phone.send('00000001 00000066 00000000 00000006 0000000200ff');
    assert.deepEqual(await tool.messages.next(), { opcode: BINARY, payload: Buffer.from([0, 255]) });
    phone.send('00000001 00000065 00000000 00000004 00000000');
    assert.deepEqual(await textOf(tool), [TEXT, '']);

    tool.send(TEXT, 'abc');
    tool.send(BINARY, [0, 255]);
    tool.send(TEXT, 'a\0b');
    tool.send(TEXT, 'ab', { final: false });
    tool.send(0, 'c');
    tool.send(TEXT, '');
    for (const frame of [
      '00000001 00000065 00000000 00000007 00000003616263',
      '00000001 00000066 00000000 00000006 0000000200ff',
      '00000001 00000065 00000000 00000007 00000003610062',
      '00000001 00000065 00000000 00000007 00000003616263',
      '00000001 00000065 00000000 00000004 00000000',
    ]) assert.equal(await phone.frames.next(), frame);

    assert.equal(await phone.pings.next(), '00000001 00000067 00000001 00000000');
    assert.equal(await phone.pings.next(), '00000001 00000067 00000002 00000000');
  });

  it('carries a message of 20 MB', async (t) => {
    const { phone, tool } = await connected(t);
    const large = Buffer.alloc(20_000_000, 'large ');
    phone.socket.write(messageFrame(102, large));
    const { payload } = await tool.messages.next();
    assert.ok(payload.equals(large));
    tool.send(BINARY, large);
    assert.ok((await phone.frames.next()).equals(messageFrame(102, large)));
  });

  it('carries messages when nobody reads its log', async (t) => {
    const { phone, relay, tool } = await connected(t);
    relay.ignoreLog();
    const malformed = '00000001 00000065 00000000 00000000';
    phone.send(...Array(5000).fill(malformed), textFrame('abc'));
    assert.deepEqual(await textOf(tool), [TEXT, 'abc']);
  });

  it('holds messages until the tool is there', async (t) => {
    const phones = await listen(t, LOCAL, Phone);
    const port = await freePort();
    startRelay(t, [`--usbport=${phones.port}`, `--wsurl=ws://127.0.0.1:${port}`]);
    const phone = await phones.connections.next();
    phone.send(textFrame('1'), '00000001 00000066 00000000 00000005 0000000102');
    await phone.pings.next();
    const tools = await listen(t, { host: '127.0.0.1', port }, Tool);
    const tool = await tools.connections.next();
    assert.deepEqual(await textOf(tool), [TEXT, '1']);
    assert.deepEqual(await textOf(tool), [BINARY, '\x02']);
  });

  it('holds messages until the phone is there', async (t) => {
    const tools = await listen(t, LOCAL, Tool);
    const port = await freePort();
    startRelay(t, [`--usbport=${port}`, `--wsurl=ws://localhost:${tools.port}/?a=b`]);
    const tool = await tools.connections.next();
    assert.match(tool.request, /^GET \/\?a=b HTTP/);
    tool.send(TEXT, 'x');
    const phones = await listen(t, { host: '127.0.0.1', port }, Phone);
    const phone = await phones.connections.next();
    assert.equal(await phone.frames.next(), '00000001 00000065 00000000 00000005 0000000178');
  });

  it('sends a message again that a lost connection cut short', async (t) => {
    const { phone, phones, tool, tools } = await connected(t);
    const large = Buffer.alloc(20_000_000, 'x');

    tool.socket.pause();
    phone.socket.write(messageFrame(102, large));
    phone.send(textFrame('after'));
    await phone.pings.next();
    await phone.pings.next();
    tool.socket.destroy();
    const nextTool = await tools.connections.next();
    assert.equal((await nextTool.messages.next()).payload.length, large.length);
    assert.deepEqual(await textOf(nextTool), [TEXT, 'after']);

    phone.socket.pause();
    nextTool.send(BINARY, large);
    await sleep(500);
    phone.socket.destroy();
    const nextPhone = await phones.connections.next();
    assert.equal((await nextPhone.frames.next()).length, 20 + large.length);
  });

  // The relay answers both only when the message that it is writing has gone out.
  for (const [name, opcode] of [['ping', PING], ['close frame', CLOSE]]) {
    it(`returns when the tool goes before it has taken the answer to its ${name}`, async (t) => {
      const { phone, tool, tools } = await connected(t);
      const large = Buffer.alloc(20_000_000);
      tool.socket.pause();
      await new Promise((resolve) => phone.socket.write(messageFrame(102, large), resolve));
      await sleep(1000);
      tool.send(opcode, []);
      await sleep(500);
      tool.socket.destroy();
      const nextTool = await tools.connections.next();
      assert.equal((await nextTool.messages.next()).payload.length, large.length);
    });
  }

  it('takes what the tool sent before it went, even when writing fails first', async (t) => {
    const { phone, relay, tool } = await connected(t);
    tool.socket.pause();
    phone.socket.write(messageFrame(102, Buffer.alloc(20_000_000)));
    await phone.pings.next();
    await phone.pings.next();
    await stopped(relay);
    for (const text of ['1', '2', '3']) tool.send(TEXT, text);
    await new Promise((resolve) => tool.socket.end(resolve));
    tool.socket.destroy();
    await tool.closed;
    process.kill(relay.pid, 'SIGCONT');
    for (const text of ['31', '32', '33']) {
      assert.equal(await phone.frames.next(), `00000001 00000065 00000000 00000005 00000001${text}`);
    }
  });

  for (const { code, reason, returns } of [
    { code: 1000, reason: 'page reloaded', returns: true },
    { code: 2001, reason: '重新加载', returns: true },
    { code: 2000, reason: '用户主动断开', returns: false },
  ]) {
    it(`${returns ? 'returns' : 'stays away'} after close code ${code}`, async (t) => {
      const { relay, tool, tools } = await connected(t);
      await tool.close(code, reason);
      await relay.logs(`websocket failed to connect to ws://127.0.0.1:${tools.port}/, code=${code}, reason=${reason}`);
      if (returns) {
        await tools.connections.next();
      } else {
        await sleep(4500);
        assert.equal(tools.connections.items.length, 0);
      }
    });
  }

  it('returns after a lost connection whose last message looks like a close frame', async (t) => {
    const { tool, tools } = await connected(t);
    tool.send(BINARY, [0x88, 2, 2000 >> 8, 2000 & 255]);
    tool.socket.end();
    await tools.connections.next();
  });

  it('skips malformed messages and keeps the connection', async (t) => {
    const { phone, relay, tool } = await connected(t);
    phone.send(
      '00000001 00000065 00000000 00000004 00000064', // 100 bytes that aren't there
      '00000001 00000066 00000000 00000003 000000', // no length
      '00000001 00000065 00000000 00000000',
      '00000001 00000065 00000000 00000006 00000002c328', // not UTF-8
      '00000001 00000068 00000007 00000001 00', // a pong, with something in it
      '00000001 00000065 00000000 00000009 00000003616263ffff', // more than its length
    );
    assert.deepEqual(await textOf(tool), [TEXT, 'abc']);
    for (const type of [101, 102, 101, 101]) await relay.logs(`usb malformed frame of type ${type}`);
  });

  for (const [name, frame, line] of [
    ['an unknown type', '00000001 00000069 00000000 00000000', 'usb unexpected frame of type 105'],
    ['another version', '00000002 00000065 00000000 00000000'],
  ]) {
    it(`closes a connection with a frame of ${name}`, async (t) => {
      const { phone, phones, relay } = await connected(t);
      phone.send(frame);
      await phone.closed;
      if (line) await relay.logs(line);
      await relay.logs(`usb disconnected from 127.0.0.1:${phones.port}`);
      await phones.connections.next();
    });
  }

  it('takes no memory for bytes that are only announced', async (t) => {
    const { phone, relay, tool } = await connected(t);
    phone.send('00000001 00000065 00000000 ffffffff fffffffb 61');
    tool.socket.write(Buffer.from('827f7fffffffffffffff61', 'hex'));
    await phone.pings.next();
    await phone.pings.next();
    await phone.pings.next();
    const status = fs.readFileSync(`/proc/${relay.pid}/status`, 'latin1');
    assert.ok(/VmHWM:\s+(\d+) kB/.exec(status)[1] < 500_000, status);
  });

  it('tells what is wrong with its arguments', async (t) => {
    for (const [argument, line] of [
      ['--usbport=70000', 'invalid --usbport: 70000 is not between 0 and 65535'],
      ['--usbport=-1', 'invalid --usbport: -1 is not between 0 and 65535'],
      ['--wsurl=wss://localhost/', 'invalid --wsurl: wss://localhost/ (wss is not supported)'],
      ['--wsurl=http://localhost/', 'invalid --wsurl: http://localhost/ (expected ws://HOST:PORT/PATH)'],
      ['--wsurl=ws://localhost:99999/', 'invalid --wsurl: ws://localhost:99999/ (expected ws://HOST:PORT/PATH)'],
      ['--wsurl=ws://:80/', 'invalid --wsurl: ws://:80/ (expected ws://HOST:PORT/PATH)'],
      ['--wsurl=ws://[::1/', 'invalid --wsurl: ws://[::1/ (expected ws://HOST:PORT/PATH)'],
      ['--wsurl=ws://a/ b', 'invalid --wsurl: ws://a/ b (expected ws://HOST:PORT/PATH)'],
    ]) {
      const relay = startRelay(t, [argument]);
      await relay.logs(line);
      assert.equal(await relay.exited, 1);
    }
    for (const [args, port] of [
      [['--usbport='], 9976],
      [['--usbport=abc', '--usbport=1'], 0],
      [['--usbport= +12x'], 12],
    ]) await startRelay(t, [...args, '--wsurl=ws://[::1]:1']).logs(`got usb port ${port}`);
  });
});
