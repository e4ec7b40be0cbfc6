// Hosts in processes of their own, for tests of how they end and of what they write.
'use strict';
const { spawn } = require('node:child_process');
const { PATIENCE } = require('./page.js');

const PRELUDE = `
  const addon = process.env.BIN + '/tarnwell.node';
  require(addon);
  const shell = new TarnwellShell();
  const say = (...values) => process.stdout.write(JSON.stringify(values) + '\\n');
  const open = (id, buffer = null) => shell.createWindow(id, process.env.BIN, 20, 10, 2, true, buffer, addon);
  const size = 40 * 20 * 4;
  const show = (page, rendered = () => {}, route = () => shell.notifyAppLaunch(1, page, {})) => {
    const context = new TarnwellGlobal.PageContext(page, 1);
    route();
    const root = context.createElement('empty', 'view');
    root.setStyle('background-color:red');
    context.attach(root);
    context.startRender(rendered);
    return root;
  };
  const keep_drawing = (root) => {
    let step = 0;
    return setInterval(() => root.updateStyle('background-color:rgb(' + ++step % 256 + ',0,0)'), 2);
  };`;

// Runs a script of its own; answers its exit code and what it has said. `heard` is called each time.
function run(script, heard = () => {}) {
  return new Promise((resolve) => {
    const child = spawn(process.execPath, ['-e', PRELUDE + script], { stdio: ['ignore', 'pipe', 'pipe'], timeout: PATIENCE });
    let said = '', log = '';
    child.stdout.on('data', (data) => {
      said += data;
      heard();
    });
    child.stderr.on('data', (data) => { log += data; });
    child.on('close', (code, signal) => resolve({
      end: signal ?? code, log, said: said.split('\n').filter((line) => line.startsWith('[')).map((line) => JSON.parse(line)),
    }));
  });
}

module.exports = { run };
