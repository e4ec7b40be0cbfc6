// Compiles the stylesheets of an app for the renderer, as the development tool does.
// node compile.js ADD-ON APP-FOLDER OUTPUT-FOLDER
'use strict';
const fs = require('node:fs');
const path = require('node:path');

const [addonFile, app, output] = process.argv.slice(2).map((argument) => path.resolve(argument));
const addon = require(addonFile);

const src = {};
for (const file of fs.readdirSync(app, { recursive: true })) {
  if (file.endsWith('.ztss')) src[file] = fs.readFileSync(path.join(app, file));
}

addon.compile({ src }).then(({ files, importIndex }) => {
  for (const [file, { content, warnings }] of Object.entries(files)) {
    const target = path.join(output, file.replace(/\.ztss$/, '.bocssb'));
    fs.mkdirSync(path.dirname(target), { recursive: true });
    fs.writeFileSync(target, content);
    console.log(`  ${file}: ${src[file].length} bytes of text, ${content.length} bytes compiled`);
    for (const { start, message } of warnings) {
      console.log(`    line ${start.line + 1}, column ${start.column}: ${message}`);
    }
  }
  fs.writeFileSync(path.join(output, 'imports.bocssb'), importIndex);
});
