// The two commands on machines that lack something, and in two terminals at once. What installs, builds and
// tests is replaced by a line of shell.
'use strict';
const assert = require('node:assert/strict');
const { execFileSync, spawn } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');

const PATIENCE = 60e3; // Milliseconds until a command that goes on has nothing more to say.
const ROOT = path.join(__dirname, '../..');
const TOOLS = ['awk', 'bash', 'cat', 'dirname', 'env', 'flock', 'grep', 'gzip', 'head', 'mkdir', 'mktemp', 'mv', 'nproc',
  'realpath', 'rm', 'sed', 'sleep', 'tar', 'touch', 'uname'];

// A copy of the scripts, with nothing in the path but the usual tools and `programs`: lines of shell by name.
function machine(t, programs) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'scripts-'));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const bin = path.join(folder, 'bin');
  fs.cpSync(path.join(ROOT, 'scripts'), path.join(folder, 'scripts'), { recursive: true });
  fs.copyFileSync(path.join(ROOT, 'run-tests'), path.join(folder, 'run-tests'));
  fs.writeFileSync(path.join(folder, 'packages.txt'), '# Packages\nfonts  for texts\n');
  fs.mkdirSync(bin);
  for (const tool of TOOLS.filter((name) => !(name in programs))) {
    fs.symlinkSync(execFileSync('sh', ['-c', `command -v ${tool}`]).toString().trim(), path.join(bin, tool));
  }
  const add = (name, line) => {
    const file = path.join(folder, name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.rmSync(file, { force: true }); // It may be a link to the machine's own.
    fs.writeFileSync(file, `#!/usr/bin/env bash\n${line}\n`, { mode: 0o755 });
  };
  for (const [name, line] of Object.entries(programs)) add(`bin/${name}`, line);

  // Runs a script. Its output grows; `ended` tells how it ended.
  const start = (script, ...args) => {
    const child = spawn(path.join(folder, script), args, { cwd: folder, env: { PATH: bin }, detached: true });
    t.after(() => child.exitCode ?? process.kill(-child.pid)); // A test that has failed waits no longer.
    const run = { output: '', press_ctrl_c: () => process.kill(-child.pid, 'SIGINT') };
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => { run.output += data; });
    run.ended = new Promise((resolve) => { child.on('close', resolve); });
    run.says = async (words) => {
      for (const start = Date.now(); !run.output.includes(words); await sleep(5)) {
        if (child.exitCode !== null || Date.now() - start > PATIENCE) assert.fail(`only said: ${run.output}`);
      }
    };
    return run;
  };
  const run = async (...command) => {
    const started = start(...command);
    const status = await started.ended;
    return { status, output: started.output };
  };
  return { folder, add, start, run };
}

const INSTALLED = { 'dpkg-query': 'echo install ok installed' };
const NODE = { node: 'echo v20.1.0', '../include/node/node_api.h': '' };

test('who may install nothing hears of all that is missing at once', async (t) => {
  const { run } = machine(t, { id: 'echo 1000', 'dpkg-query': 'exit 1', 'apt-get': 'exit 1' });
  assert.deepEqual(await run('scripts/setup'),
    { status: 1, output: 'These packages are missing; please have them installed: fonts npm\n' });
});

test('a Node is fetched where the machine has none that will do', async (t) => {
  const fetched = 'Fetching Node 20 into build/node\n';
  for (const [version, output] of [[18, fetched], [20, ''], [21, fetched], [22, ''], [24, ''], [26, fetched]]) {
    const { run } = machine(t, {
      ...INSTALLED, ...NODE, node: `echo v${version}.2.0`, npm: 'mkdir package; tar -czf node.tgz package',
    });
    assert.deepEqual(await run('scripts/setup'), { status: 0, output }, version);
  }
});

test('while somebody else installs something, the set-up waits and says so', async (t) => {
  const lock = 'Could not get lock /lists. It is held by process 7 (apt-get)';
  const { run, add } = machine(t, {
    ...NODE, id: 'echo 0', 'dpkg-query': 'exit 1', sleep: '',
    'apt-get': `[ -e tried ] || { touch tried; echo "E: ${lock}" >&2; exit 100; }`,
  });
  assert.deepEqual(await run('scripts/setup'),
    { status: 0, output: `Installing fonts\nWaiting for another installation: ${lock}\n` });
  add('bin/apt-get', 'echo "E: The disk is full" >&2; exit 100');
  assert.deepEqual(await run('scripts/setup'),
    { status: 100, output: 'Installing fonts\nE: The disk is full\n' });
});

test('the set-up says how much there is to fetch, and what it waits for after Ctrl-C', async (t) => {
  const { folder, add, start } = machine(t, {
    ...NODE, id: 'echo 0', 'dpkg-query': 'exit 1', cmake: '', 'apt-get': `case "$*" in
      *--print-uris*) printf "'http://debian/%s.deb' %s.deb %s SHA256:0\n" a a 1000000 b b 2500000 ;;
      *-y*) trap '' INT; touch unpacking; until [ -e unpacked ]; do sleep 0.01; done ;;
    esac`,
  });
  const tests = start('run-tests');
  await tests.says('Altogether 2 packages, 3 MB; this takes some minutes\n');
  while (!fs.existsSync(path.join(folder, 'unpacking'))) await sleep(5);
  tests.press_ctrl_c();
  await tests.says('Ending, as soon as apt-get lets go of the packages\n');
  add('unpacked', '');
  assert.equal(await tests.ended, 130);
  assert.doesNotMatch(tests.output, /Building/);
});

test('of two builds the second waits and says so', async (t) => {
  const { folder, add, start } = machine(t, {
    cmake: 'echo begin >>steps; until [ -e go ]; do sleep 0.01; done; echo end >>steps',
  });
  const first = start('scripts/build', 'release');
  await first.says('Building');
  const second = start('scripts/build', 'release');
  await second.says('Waiting for another build or its tests\n');
  add('go', '');
  assert.deepEqual([await first.ended, await second.ended], [0, 0]);
  assert.equal(fs.readFileSync(path.join(folder, 'steps'), 'utf8'), 'begin\nend\n'.repeat(4));
});

test('one folder\'s tests run, and what they leave running stops nobody', async (t) => {
  const { folder, run } = machine(t, {
    ...INSTALLED, ...NODE, cmake: '',
    ctest: 'echo "$@" >arguments; sleep 1000 & echo $! >left; echo "100% tests passed, 0 tests failed out of 3"',
  });
  const { status, output } = await run('run-tests', 'css/');
  const left = Number(fs.readFileSync(path.join(folder, 'left')));
  t.after(() => process.kill(left));
  assert.equal(status, 0, output);
  assert.match(output, /\n3 passed, 0 failed\n$/);
  assert.match(fs.readFileSync(path.join(folder, 'arguments'), 'utf8'), / -L \^css\n/);
  assert.deepEqual(await run('scripts/build', 'release'),
    { status: 0, output: 'Building; the first time takes some minutes.\n' });
});
