// Functions that only hosts call, and find by their names.
'use strict';
const { execFileSync } = require('node:child_process');
const test = require('node:test');
const { addon, eq } = require('../../../tests/pages/page.js');

test('names for hosts', () => {
  const exported = execFileSync('nm', ['--dynamic', '--defined-only', '--demangle', addon],
    { encoding: 'utf8', maxBuffer: 1 << 28 });
  const missing = [
    'fml::MessageLoop::PrepareLoopForPlatformThread()', 'fml::MessageLoop::GetPlatformThreadLoop()',
    'fml::MessageLoopImpl::GetPlatformThreadLoop()', 'fml::MessageLoopDarwin::GetPlatformThreadLoop()',
    'fml::MessageLoopDarwin::MessageLoopDarwin(bool)',
    'fml::MessageLoop::SetMonitor(', 'fml::MessageMonitor::MessageMonitor(', 'fml::MessageMonitor::SetTimeout(',
    'fml::MessageMonitor::IsAnr()', 'fml::MessageMonitor::SetIgnoreThreadLoggingCallback(',
    'fml::setUseHarfbuzzCoreText(bool)', 'fml::setUseCoreTextShape(bool)', 'fml::SetEngineLogHandler(',
  ].filter((name) => !exported.includes(` ${name}`));
  eq(missing, []);
});
