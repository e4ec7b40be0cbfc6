// For the scripts that record what a browser makes of random cases.
'use strict';
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

// Random choices, the same ones for the same seed (mulberry32).
exports.randomChoices = (seed) => {
  let state = Number(seed) >>> 0;
  const random = () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let t = state;
    t = Math.imul(t ^ (t >>> 15), t | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
  const below = (n) => Math.floor(random() * n);
  return {
    below,
    chance: (probability) => random() < probability,
    pick: (...choices) => choices[below(choices.length)],
  };
};

// Opens a page in a browser. Needs a Chromium; the environment variable CHROMIUM names another program
// than `chromium`.
const run = (html, read, ...options) => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'browser-cases-'));
  try {
    fs.writeFileSync(path.join(folder, 'page.html'), html);
    return read(folder, execFileSync(process.env.CHROMIUM || 'chromium', [
      // Without it, Chromium doesn't start for root.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--headless', '--disable-gpu', '--disable-quic', '--no-first-run',
      '--disable-background-networking', '--disable-component-update', '--disable-sync',
      `--user-data-dir=${folder}/profile`, ...options, `file://${folder}/page.html`,
    ], { cwd: folder, encoding: 'utf8', maxBuffer: 1 << 28, stdio: ['ignore', 'pipe', 'ignore'] }));
  } finally {
    fs.rmSync(folder, { recursive: true, force: true });
  }
};

// The document that a page has made of itself once its scripts ran.
exports.runInBrowser = (html) => run(html, (folder, output) => output, '--dump-dom');

// A PNG file with two pixels for each point.
exports.takePicture = (html, width, height) => run(
  html, (folder) => fs.readFileSync(path.join(folder, 'page.png')), '--screenshot=page.png', '--hide-scrollbars',
  '--force-device-scale-factor=2', `--window-size=${width},${height}`);
