// Runs the relay with phones that the usbmuxd service announces.
'use strict';
const assert = require('node:assert/strict');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { describe, it } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const {
  LOCAL, Phone, TEXT, Tool, UsbmuxdRequest, freePort, listen, startRelay, stopped, textFrame, textOf,
} = require('./peers.js');

describe('a phone on USB', { concurrency: true, timeout: 600_000 }, () => {
  // A relay that finds nothing on the local port, and the request by which it watches for phones.
  async function watching(t) {
    const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'relay-'));
    t.after(() => fs.rmSync(folder, { recursive: true }));
    const service = path.join(folder, 'usbmuxd');
    const { connections: requests } = await listen(t, { path: service }, UsbmuxdRequest);
    const port = await freePort();
    const tools = await listen(t, LOCAL, Tool);
    const relay = startRelay(t, [`--usbport=${port}`, `--wsurl=ws://127.0.0.1:${tools.port}/`],
      service);
    const watch = await requests.next();
    assert.equal(watch.text, '100000000000000003000000 tag');
    watch.answer(0);
    const portText = port.toString(16).padStart(4, '0');
    const connectTo = (id) => `180000000000000002000000 tag 0${id}000000${portText}0000`;
    return { connectTo, port, relay, requests, tools, watch };
  }

  it('is connected and followed', async (t) => {
    const { connectTo, relay, requests, tools, watch } = await watching(t);
    watch.attach(5);
    await relay.logs('usb attach: 5');
    const request = await requests.next();
    assert.equal(request.text, connectTo(5));
    const phone = request.accept();
    const tool = await tools.connections.next();

    const list = Buffer.from(
      'bplist00\xd3\x01\x03\x05\x02\x04\x06Tname_\x10\x10Phone\nusb attach' +
      'Uscale#\x40\x08\x00\x00\x00\x00\x00\x00Stag\xa2\x07\x08\x62\x62\x40\x67\x09\x11\x01\x02', 'latin1');
    const offsets = [8, 15, 20, 39, 45, 54, 58, 61, 66];
    const trailer = Buffer.alloc(32);
    trailer.set([1, 1], 6);
    trailer[15] = offsets.length;
    trailer[31] = list.length;
    const info = Buffer.concat([list, Buffer.from(offsets), trailer]);
    phone.send(`00000001 00000064 00000000 ${info.length.toString(16).padStart(8, '0')} ${info.toString('hex')}`);
    await relay.logs('usb connected to {"name": "Phone usb attach", "scale": 3.000000, "tag": ["所有", 258]}');

    phone.send(textFrame('abc'));
    assert.deepEqual(await textOf(tool), [TEXT, 'abc']);
    tool.send(TEXT, 'abc');
    assert.equal(await phone.frames.next(), '00000001 00000065 00000000 00000007 00000003616263');

    watch.detach(5);
    await relay.logs('usb detach: 5');
    await relay.logs('usb disconnected from device');
    await relay.logs('usb disconnected from 5');
    await phone.closed;
    await sleep(4500);
    assert.equal(requests.items.length, 0);
  });

  it('is tried again when it refuses', async (t) => {
    const { connectTo, requests, watch } = await watching(t);
    watch.attach(5);
    (await requests.next()).answer(3);
    const next = await requests.next();
    assert.equal(next.text, connectTo(5));
    next.accept();
  });

  it('is tried at once when another one does not answer', async (t) => {
    const { connectTo, requests, watch } = await watching(t);
    watch.attach(1);
    let silent = await requests.next();
    // One that had to wait would do so each time; a busy machine is late now and then.
    for (let id = 2, late = true; late; ++id) {
      assert.ok(id < 10, 'each one had to wait');
      const start = Date.now();
      watch.attach(id);
      const next = await requests.next();
      late = Date.now() - start > 2500;
      assert.equal(next.text, connectTo(id));
      await silent.closed;
      silent = next;
    }
  });

  it('gives way to another one, even if it answers in the same moment', async (t) => {
    const { connectTo, relay, requests, watch } = await watching(t);
    watch.attach(5);
    const request = await requests.next();
    await stopped(relay);
    watch.attach(6);
    request.answer(0);
    process.kill(relay.pid, 'SIGCONT');
    assert.equal((await requests.next()).text, connectTo(6));
    assert.deepEqual(relay.log.items.filter((line) => line.includes('disconnected')), []);
  });

  it('has its turn when the session before it ends', async (t) => {
    const { connectTo, requests, watch } = await watching(t);
    watch.attach(1);
    const first = (await requests.next()).accept();
    await first.pings.next();
    watch.attach(2);
    watch.attach(3);
    watch.detach(3);
    await first.pings.next();
    assert.equal(requests.items.length, 0);
    first.socket.destroy();
    const second = await requests.next();
    assert.equal(second.text, connectTo(2));
    second.accept();
  });

  it('does not disturb a session on the local machine', async (t) => {
    const { port, relay, requests, watch } = await watching(t);
    const phones = await listen(t, { host: '127.0.0.1', port }, Phone);
    const local = await phones.connections.next();
    watch.attach(5);
    watch.detach(5);
    await relay.logs('usb detach: 5');
    await local.pings.next();
    await local.pings.next();
    assert.equal(requests.items.length, 0);
    assert.equal(phones.connections.items.length, 0);
  });

  it('is forgotten when the service ends', async (t) => {
    const { requests, watch } = await watching(t);
    watch.attach(5);
    (await requests.next()).answer(3);
    watch.socket.destroy();
    const next = await requests.next();
    assert.equal(next.text, '100000000000000003000000 tag');
    next.answer(0);
    next.attach(1);
    assert.match((await requests.next()).text, /tag 01000000/);
  });
});
