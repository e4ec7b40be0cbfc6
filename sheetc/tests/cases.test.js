// Runs the compiler on the fixtures in cases/, each in a folder of its own.
//
// A fixture begins with what it is about. Then come its parts, each with a line "==> ...":
//   ==> PATH            a file that is there before the program runs
//   ==> sheetc ARG...   runs the program; below it stands what it prints
//   ==> stderr, ==> exit N, ==> PATH afterwards, ==> size N sha256 HEX
//                       more of what the run must give; without them: nothing, 0, unchanged, any
//   ==> styles          what a page installs that runs the output
// Scripts are shown as a person would read them; see `readable`.
'use strict';
const assert = require('node:assert/strict');
const { spawnSync } = require('node:child_process');
const { createHash } = require('node:crypto');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const test = require('node:test');
const vm = require('node:vm');

const program = path.join(process.env.BIN, 'sheetc');

function inFolder(files, use) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sheetc-'));
  try {
    for (const [name, text] of Object.entries(files)) {
      fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
      fs.writeFileSync(path.join(folder, name), text);
    }
    return use(folder);
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
}

function run(folder, args, options = {}) {
  const result = spawnSync(program, args, { argv0: 'sheetc', cwd: folder, maxBuffer: 1 << 28, ...options });
  assert.equal(result.signal, null, `ended by ${result.signal}: ${result.stderr}`);
  return { ...result, stdout: result.stdout?.toString(), stderr: result.stderr?.toString() };
}

// The parts of an output for pages: [name, script]..., the first one with the common head.
function scripts(output) {
  if (output.startsWith('{')) {
    const { common, pageZtss } = JSON.parse(output);
    return [['common', common], ...Object.entries(pageZtss)];
  }
  if (!output.startsWith('version=')) return [['', output]];
  const fields = output.split('=').slice(2, -1);
  return fields.flatMap((name, i) => i % 2 ? [] : [[name, vm.runInNewContext(`"${fields[i + 1]}"`)]]);
}

// The texts of a script, without the runtime that is the same in all of them.
function readable(output) {
  if (!output.includes('setCssToHead(')) return output;
  return scripts(output).map(([name, script]) => {
    const short = script
      .replace(/^var BASE_DEVICE_WIDTH[^]*?__COMMON_STYLESHEETS__\|\|\{\}\n/, '(runtime)\n')
      .replace(/\nvar setCssToHead = [^]*?return rewritor;\n\}\n/, '\n(setCssToHead)\n');
    return (name && `${name}:\n`) + short;
  }).join('\n');
}

// What a page with a screen 375 wide installs, for a component with the suffix "s-".
function installedStyles(output) {
  const styles = [];
  const page = {
    screen: { width: 375 }, devicePixelRatio: 2, navigator: { userAgent: '' }, console,
    __ztAppSuffixCode__: 's-',
    document: {
      head: { appendChild: (style) => styles.push(style) },
      createTextNode: (text) => ({ nodeValue: text }),
      createElement: () => ({
        childNodes: [],
        setAttribute(name, value) { this[name] = value; },
        appendChild(node) { this.childNodes.push(node); },
      }),
    },
  };
  page.window = page;
  vm.createContext(page);
  const [[, head], ...pages] = scripts(output);
  vm.runInContext(head, page);
  for (const [, script] of pages) vm.runInContext(script, page)('s-');
  return styles
    .map((style) => [style['ztss:path'] ?? '(no path)', style.childNodes[0].nodeValue])
    .filter(([, text]) => text)
    .map(([name, text]) => `${name} ${JSON.stringify(text)}\n`).join('');
}

function parseFixture(text) {
  const [, ...sections] = text.split(/^==> /m);
  return sections.map((section) => {
    const end = section.indexOf('\n');
    return { title: section.slice(0, end), body: section.slice(end + 1) };
  });
}

// A fixture can't show whether an output ends with a line feed, except by its sha256.
const withLineFeed = (text) => text && text.replace(/\n?$/, '\n');

function check(folder, result, { title, body }) {
  const [word, ...rest] = title.split(' ');
  if (title === 'stderr') {
    assert.equal(withLineFeed(result.stderr.replaceAll('\0', '^@')), body);
  } else if (word === 'exit') {
    assert.equal(result.status, Number(rest[0]));
  } else if (title === 'styles') {
    assert.equal(installedStyles(result.stdout), body);
  } else if (word === 'size') {
    const hash = createHash('sha256').update(result.stdout).digest('hex');
    assert.equal(`size ${Buffer.byteLength(result.stdout)} sha256 ${hash}`, title);
  } else {
    assert.equal(rest[0], 'afterwards', `unknown part "${title}"`);
    assert.equal(fs.readFileSync(path.join(folder, word), 'utf8'), body);
  }
}

const cases = path.join(__dirname, 'cases');
for (const name of fs.readdirSync(cases)) {
  const sections = parseFixture(fs.readFileSync(path.join(cases, name), 'utf8'));
  const firstRun = sections.findIndex(({ title }) => title.startsWith('sheetc'));
  const files = Object.fromEntries(sections.slice(0, firstRun).map((s) => [s.title, s.body]));
  const runs = [];
  for (const section of sections.slice(firstRun)) {
    if (section.title.startsWith('sheetc')) runs.push([section]);
    else runs.at(-1).push(section);
  }
  test(name, async (t) => {
    for (const [{ title, body }, ...more] of runs) {
      await t.test(title, () => inFolder(files, (folder) => {
        const result = run(folder, title.split(' ').slice(1));
        const titles = more.map((section) => section.title);
        if (!titles.includes('stderr')) more.push({ title: 'stderr', body: '' });
        if (!titles.some((other) => other.startsWith('exit'))) more.push({ title: 'exit 0' });
        for (const section of more) check(folder, result, section);
        assert.equal(withLineFeed(readable(result.stdout)), body);
      }));
    }
  });
}

const sheet = './p.ztss';

test('the source may come from standard input or the command line', () => inFolder({ 'q.ztss': '.q{}' }, (folder) => {
  const piped = run(folder, ['-s', sheet, './q.ztss'], { input: "@import 'q';\nb{\n" });
  assert.equal(piped.stderr, `ERR: ${sheet}(3:1): unexpected \`\0\` at pos 17\n\nerror file count: 0\n`);
  assert.equal(run(folder, ['-s', sheet, './q.ztss'], { input: "@import 'q';" }).stdout, '.%%HERESUFFIX%%q{}\n');
  const input = fs.openSync(path.join(folder, 'q.ztss'));
  const unsafe = run(folder, ['-s', sheet, '-o', 'q.ztss'], { stdio: [input, 'pipe', 'pipe'] });
  assert.equal(unsafe.stderr, 'cannot write q.ztss: it is also an input\n');
  fs.closeSync(input);
  assert.equal(run(folder, ['-sd', '.a { top: 1rpx }', './q.ztss']).stdout, '.%%HERESUFFIX%%a { top: %%?1rpx?%% }\n');
}));

test('an output that cannot be written whole is a failure', { skip: !fs.existsSync('/dev/full') }, () => {
  const full = fs.openSync('/dev/full', 'w');
  for (const args of [['-sd', '.a{}'], []]) {
    const result = run('.', args, { stdio: ['ignore', full, 'pipe'] });
    assert.deepEqual([result.status, result.stderr],
      [1, 'cannot write standard output: No space left on device\n']);
  }
  fs.closeSync(full);
});

test('sheets that no one writes by hand end in a message', () => {
  const doubling = Object.fromEntries(Array.from({ length: 50 }, (_, i) =>
    [`./${i}.ztss`, `@import '${i + 1}';`.repeat(2)]));
  doubling['./50.ztss'] = '.a{}';
  const rows = [
    ['terms', { [sheet]: `:nth-child(1${'+1'.repeat(500000)}){}` }, /^ERR: .\/p.ztss\(1:\d+\): nested too deeply\n/],
    ['blocks', { [sheet]: '@media a{'.repeat(100000) }, /^ERR: .\/p.ztss\(1:9008\): nested too deeply\n/],
    ['parentheses', { [sheet]: ':not('.repeat(100000) }, /^ERR: .\/p.ztss\(1:5005\): nested too deeply\n/],
    ['length', { [sheet]: ' '.repeat(5000000) }, /^ERR: something must be wrong\n/],
    ['byte order mark', { [sheet]: Buffer.from([0xfe, 0xff]) }, /BOM at the begin of file\)\n/],
    ['zero byte', { [sheet]: 'a{}\0b{}' }, /^ERR: .\/p.ztss\(1:4\): unexpected `\0` at pos 4\n/],
    ['imports', doubling, /^ERR: .\/0.ztss: too large with everything that it imports\n/],
  ];
  for (const [name, files, message] of rows) {
    inFolder(files, (folder) => {
      const result = run(folder, Object.keys(files));
      assert.match(result.stderr, message, name);
      assert.deepEqual([result.status, result.stdout], [1, ''], name);
    });
  }
  inFolder({ [sheet]: `${'@media a{'.repeat(1000)}a{}${'}'.repeat(1000)}\0\0` }, (folder) =>
    assert.equal(run(folder, [sheet]).status, 0));
  inFolder(doubling, (folder) =>
    assert.equal(run(folder, ['-pc', '1', ...Object.keys(doubling)]).status, 0));
});

test('the time grows with the length of a sheet and not faster', () => {
  const values = ['-', '+', '.', 'url(', '%%?', '1', '"\\"" ', '/*/'];
  const texts = [`${'.'.repeat(3e6)}{}`, ...values.map((value) =>
    `a{b:${value.repeat(3e6 / value.length)} 1rpx */)}`)];
  // Time of the processor, for a busy machine takes longer.
  const limited = ['-c', 'ulimit -t 60 && exec "$@"', 'sheetc', program, '-js', sheet];
  for (const text of texts) {
    inFolder({ [sheet]: text }, (folder) => {
      const { status, signal } = spawnSync('sh', limited, { cwd: folder, stdio: 'ignore' });
      assert.deepEqual([status, signal], [0, null], text.slice(0, 10));
    });
  }
});
