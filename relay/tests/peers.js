// The programs that the relay talks to, played by the tests: the phone, the tool's WebSocket
// endpoint and the usbmuxd service. Whatever arrives is put into an `Arrivals`, so tests wait for
// what they expect and never for a time.
'use strict';
const { spawn } = require('node:child_process');
const { createHash } = require('node:crypto');
const { once } = require('node:events');
const fs = require('node:fs');
const net = require('node:net');
const path = require('node:path');
const readline = require('node:readline');
const { setTimeout: sleep } = require('node:timers/promises');

const LOCAL = { host: '127.0.0.1', port: 0 };

class Arrivals {
  items = [];
  #waiting = [];

  push(item) {
    const index = this.#waiting.findIndex(({ matches }) => matches(item));
    if (index < 0) this.items.push(item);
    else this.#waiting.splice(index, 1)[0].resolve(item);
  }

  // Takes the first one that matches, now or when it comes.
  next(matches = () => true) {
    const index = this.items.findIndex(matches);
    if (index >= 0) return Promise.resolve(this.items.splice(index, 1)[0]);
    return new Promise((resolve) => this.#waiting.push({ matches, resolve }));
  }
}

// Ports below those that the system gives to outgoing connections, and others in each process that
// runs tests: one which is free now is still free when a server comes up later.
let nextPort = 10000 + process.pid % 220 * 100;
async function freePort() {
  for (;;) {
    const port = nextPort++;
    const server = net.createServer();
    server.listen(port, '127.0.0.1');
    const isFree = await once(server, 'listening').then(() => true, () => false);
    if (!isFree) continue;
    server.close();
    await once(server, 'close');
    return port;
  }
}

// Each connection becomes a `Peer`, found in `connections` as soon as it can be used.
async function listen(t, address, Peer) {
  const connections = new Arrivals();
  const sockets = new Set();
  const server = net.createServer((socket) => {
    sockets.add(socket);
    socket.on('error', () => {}); // the relay is killed at the end
    new Peer(socket, (peer) => connections.push(peer));
  });
  server.listen(address);
  t.after(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  await once(server, 'listening');
  return { connections, port: server.address().port };
}

// However it goes: the relay may be gone before it is written to.
const closed = (socket) => new Promise((resolve) => socket.once('close', resolve));

// Calls `take` with all bytes that haven't been used up; it returns how many it has used, or 0 when
// it needs more.
function readBy(socket, take) {
  let chunks = [];
  let size = 0;
  let wanted = 1;
  socket.on('data', (chunk) => {
    chunks.push(chunk);
    size += chunk.length;
    if (size < wanted) return;
    let rest = Buffer.concat(chunks);
    for (let used; rest.length > 0 && (used = take(rest, (total) => (wanted = total))) > 0;) {
      rest = rest.subarray(used);
      wanted = 1;
    }
    chunks = [rest];
    size = rest.length;
  });
}

// The frames are written as the header's four numbers and the payload, all in hexadecimal.
const frameText = (frame) =>
  [0, 4, 8, 12, 16].map((i) => frame.toString('hex', i, i < 16 ? i + 4 : undefined)).join(' ').trim();
const frameBytes = (text) => Buffer.from(text.replaceAll(' ', ''), 'hex');

function messageFrame(type, message) {
  const frame = Buffer.alloc(20);
  [1, type, 0, message.length + 4, message.length].forEach((n, i) => frame.writeUInt32BE(n, 4 * i));
  return Buffer.concat([frame, message]);
}

const textFrame = (text) => messageFrame(101, Buffer.from(text)).toString('hex');

class Phone {
  frames = new Arrivals();
  pings = new Arrivals();

  constructor(socket, ready) {
    this.socket = socket;
    this.closed = closed(socket);
    readBy(socket, (bytes, want) => {
      const size = bytes.length < 16 ? 16 : 16 + bytes.readUInt32BE(12);
      want(size);
      if (bytes.length < size) return 0;
      const isPing = bytes.readUInt32BE(4) === 103;
      const frame = bytes.subarray(0, size);
      (isPing ? this.pings : this.frames).push(size < 1000 ? frameText(frame) : frame);
      return size;
    });
    ready(this);
  }

  send(...frames) {
    for (const frame of frames) this.socket.write(frameBytes(frame));
  }
}

const TEXT = 1;
const BINARY = 2;
const CLOSE = 8;
const PING = 9;
const PONG = 10;

function webSocketFrame(opcode, payload, final = true) {
  const size = payload.length;
  const header = Buffer.alloc(size < 126 ? 2 : size < 65536 ? 4 : 10);
  header[0] = opcode | (final ? 0x80 : 0);
  header[1] = Math.min(size, size < 65536 ? 126 : 127);
  if (header.length === 4) header.writeUInt16BE(size, 2);
  if (header.length === 10) header.writeBigUInt64BE(BigInt(size), 2);
  return Buffer.concat([header, payload]);
}

// Ready when the relay has answered it: an endpoint that was busy for seconds has lost its connection
// already, and the relay returns.
class Tool {
  messages = new Arrivals(); // {opcode, payload}

  constructor(socket, ready) {
    this.socket = socket;
    this.closed = closed(socket);
    readBy(socket, (bytes, want) => {
      if (!this.request) {
        const end = bytes.indexOf('\r\n\r\n');
        if (end < 0) return 0;
        this.request = bytes.toString('latin1', 0, end);
        this.#accept();
        this.send(PING, []);
        return end + 4;
      }
      const length = bytes[1] & 127;
      const start = length === 126 ? 8 : length === 127 ? 14 : 6;
      want(start);
      if (bytes.length < start) return 0;
      const size = length === 126 ? bytes.readUInt16BE(2)
        : length === 127 ? Number(bytes.readBigUInt64BE(2)) : length;
      want(start + size);
      if (bytes.length < start + size) return 0;
      const payload = Buffer.from(bytes.subarray(start, start + size));
      const mask = bytes.subarray(start - 4, start);
      for (let i = 0; i < size; ++i) payload[i] ^= mask[i & 3];
      const opcode = bytes[0] & 15;
      if (opcode === PONG) ready(this);
      else this.messages.push({ opcode, payload });
      return start + size;
    });
  }

  #accept() {
    const key = /^Sec-WebSocket-Key: (.*)$/im.exec(this.request)[1];
    const accept = createHash('sha1').update(key + '258EAFA5-E914-47DA-95CA-C5AB0DC85B11').digest('base64');
    this.socket.write('HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n' +
      `Sec-WebSocket-Accept: ${accept}\r\nSec-WebSocket-Protocol: client\r\n\r\n`);
  }

  send(opcode, payload, { final = true } = {}) {
    this.socket.write(webSocketFrame(opcode, Buffer.from(payload), final));
  }

  // Ends the session, but forgets to hang up: that is left to the relay.
  async close(code, reason = '') {
    this.send(CLOSE, Buffer.concat([Buffer.from([code >> 8, code & 255]), Buffer.from(reason)]));
    await this.messages.next(({ opcode }) => opcode === CLOSE);
    await this.closed;
  }
}

async function textOf(tool) {
  const { opcode, payload } = await tool.messages.next();
  return [opcode, payload.toString()];
}

// One request to usbmuxd. After `accept` to a connect request, the rest goes to and from a phone.
class UsbmuxdRequest {
  constructor(socket, ready) {
    this.socket = socket;
    this.closed = closed(socket);
    socket.once('data', (bytes) => {
      const tag = bytes.toString('hex', 12, 16);
      this.text = bytes.toString('hex').replace(/^(.{24}).{8}/, '$1 tag ').trim();
      this.answer = (result) =>
        this.send(`14000000 00000000 01000000 ${tag} ${result.toString(16).padStart(2, '0')}000000`);
      ready(this);
    });
  }

  send(text) {
    this.socket.write(frameBytes(text));
  }

  attach(id) {
    this.send(`1c010000 00000000 04000000 00000000 0${id}000000` + '00'.repeat(264));
  }

  detach(id) {
    this.send(`14000000 00000000 05000000 00000000 0${id}000000`);
  }

  accept() {
    this.answer(0);
    return new Phone(this.socket, () => {});
  }
}

// Looks for phones on USB only where the test has some.
function startRelay(t, args, usbmuxd = '/nonexistent') {
  const program = path.join(process.env.BIN, 'VZRemoteDebugProxy');
  const relay = spawn(program, [...args, `--usbmuxd=${usbmuxd}`], { stdio: ['ignore', 'ignore', 'pipe'] });
  t.after(() => relay.kill('SIGKILL')); // A stopped one would never hear of another signal.
  const log = new Arrivals();
  const lines = readline.createInterface(relay.stderr).on('line', (line) => log.push(line));
  return {
    log,
    ignoreLog: () => lines.pause(),
    pid: relay.pid,
    logs: (line) => log.next((other) => other === line),
    exited: once(relay, 'exit').then(([status]) => status),
  };
}

// Until it gets SIGCONT: then it sees at once all that has come meanwhile.
async function stopped(relay) {
  process.kill(relay.pid, 'SIGSTOP');
  while (!fs.readFileSync(`/proc/${relay.pid}/stat`, 'latin1').includes(') T ')) await sleep(5);
}

module.exports = {
  BINARY, CLOSE, LOCAL, PING, Phone, TEXT, Tool, UsbmuxdRequest, freePort, listen, messageFrame, startRelay, stopped,
  textFrame, textOf, webSocketFrame,
};
