// Measures how long the relay takes to carry one large message and many small ones, in each
// direction, and the most memory it has used so far:
//
//   BIN=build/release/bin node relay/bench/speed.js
'use strict';
const fs = require('node:fs');
const {
  BINARY, LOCAL, Phone, Tool, listen, messageFrame, startRelay, webSocketFrame,
} = require('../tests/peers.js');

// Resolves when that many bytes have come. Nothing else is done with them, so that the relay and
// not its peers is measured.
function received(socket, size) {
  socket.removeAllListeners('data');
  return new Promise((resolve) => {
    socket.on('data', (chunk) => {
      size -= chunk.length;
      if (size <= 0) resolve();
    });
  });
}

async function main() {
  const after = [];
  const t = { after: (task) => after.push(task) };
  for (const { name, count, size, toolHeader } of [
    { name: '1 message of 100 MB', count: 1, size: 100_000_000, toolHeader: 14 },
    { name: '100,000 messages of 100 bytes', count: 100_000, size: 100, toolHeader: 6 },
  ]) {
    const phones = await listen(t, LOCAL, Phone);
    const tools = await listen(t, LOCAL, Tool);
    const relay = startRelay(t, [`--usbport=${phones.port}`, `--wsurl=ws://127.0.0.1:${tools.port}/`]);
    const [phone, tool] = await Promise.all([phones.connections.next(), tools.connections.next()]);
    const message = Buffer.alloc(size, 'x');
    const all = (frame) => Buffer.concat(new Array(count).fill(frame));
    for (const [direction, from, bytes, to, header] of [
      ['phone to tool', phone, all(messageFrame(102, message)), tool, toolHeader],
      ['tool to phone', tool, all(webSocketFrame(BINARY, message)), phone, 20],
    ]) {
      const done = received(to.socket, count * (size + header));
      const start = performance.now();
      from.socket.write(bytes);
      await done;
      const time = performance.now() - start;
      const memory = /VmHWM:\s+(\d+) kB/.exec(fs.readFileSync(`/proc/${relay.pid}/status`, 'latin1'))[1];
      console.log(`${name}, ${direction}: ${time.toFixed(0)} ms, ${(memory / 1024).toFixed(0)} MiB`);
    }
  }
  for (const task of after) task();
}

main();
