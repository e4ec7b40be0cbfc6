// Reads the pictures that a browser has taken: eight bits a colour, no interlacing.
'use strict';
const zlib = require('node:zlib');

// { width, height, at(x, y) -> [red, green, blue] }
exports.readPng = (file) => {
  const width = file.readUInt32BE(16), height = file.readUInt32BE(20);
  const bytes = file[25] === 6 ? 4 : 3;
  const data = [];
  for (let at = 8; at < file.length; at += 12 + file.readUInt32BE(at)) {
    if (file.toString('latin1', at + 4, at + 8) === 'IDAT') data.push(file.subarray(at + 8, at + 8 + file.readUInt32BE(at)));
  }
  const raw = zlib.inflateSync(Buffer.concat(data));
  const stride = width * bytes;
  const pixels = Buffer.alloc(stride * height);
  for (let y = 0; y < height; y++) {
    const filter = raw[y * (stride + 1)];
    for (let x = 0; x < stride; x++) {
      const left = x < bytes ? 0 : pixels[y * stride + x - bytes];
      const up = y ? pixels[(y - 1) * stride + x] : 0;
      const corner = y && x >= bytes ? pixels[(y - 1) * stride + x - bytes] : 0;
      const nearest = () => {
        const guess = left + up - corner;
        const [a, b, c] = [left, up, corner].map((value) => Math.abs(guess - value));
        return a <= b && a <= c ? left : b <= c ? up : corner;
      };
      const expected = [0, left, up, left + up >> 1][filter] ?? nearest();
      pixels[y * stride + x] = raw[y * (stride + 1) + 1 + x] + expected;
    }
  }
  return { width, height, at: (x, y) => pixels.subarray(y * stride + x * bytes, y * stride + x * bytes + 3) };
};
