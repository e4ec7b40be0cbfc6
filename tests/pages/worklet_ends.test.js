// How worklets end, whatever they are doing, and what nobody can see but on standard error.
'use strict';
const test = require('node:test');
const { eq, ok } = require('./page.js');
const { run } = require('./host_process.js');

const WORKLETS = `
  const { worklet, startWorklets } = require(${JSON.stringify(require.resolve('./worklet.js'))});
  let W;
  const ui = (f, closure) => W.makeShareable(worklet(f, closure))();
  // A mapper that never comes to rest.
  const keep_moving = (id) => {
    const z = W.makeMutable(0);
    W.startMapper(id, worklet(() => { jsThis._closure.z.value = jsThis._closure.z.value + 1; }, { z }), [z], [z]);
    return z;
  };
  const start = (id, then) => {
    shell.setNotifyWindowReadyCallback(() => {
      W = startWorklets();
      then();
    });
    open(id);
  };`;

test('a worklet that never returns holds no process', async () => {
  for (let i = 0; i < Number(process.env.TIMES ?? 3); ++i) {
    const { end, log } = await run(`${WORKLETS}
      start(1, () => {
        ui(() => {
          jsThis._closure.leave.__callAsync();
          while (true);
        }, { leave: () => setTimeout(process.exit, 50, 3) });
      });`);
    eq(end, 3, log);
  }
});

test('what worklets tell the scripts while the process ends is dropped in silence', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    start(1, () => {
      shell.destroyWindow(1);
      process.on('exit', () => {
        ui(() => jsThis._closure.late.__callAsync(), { late: () => say('late') });
        for (const start = Date.now(); Date.now() - start < 50;); // It is on its way by then.
      });
    });`);
  eq([end, said], [0, []], log);
  ok(!log.includes('illegal access'), log);
});

// All windows share their thread, and the process its memory.
test('a worklet that never returns, or fills the memory, ends alone', async () => {
  const runaways = [
    ["didn't return within 5 seconds", () => {
      while (true) try { jsThis._closure.inner(); } catch { /* Not even this holds it. */ }
    }],
    ['filled the memory', () => {
      for (const kept = []; ; kept.push(Array.from({ length: 1000 }, () => 0))); // fill() has no end in Node 24.
    }],
    ['filled the memory', () => { // Nobody writes to it, so the machine has none of it to give.
      for (const kept = []; ; kept.length < 9 && kept.push(new Uint8Array(1e8)));
    }],
  ];
  await Promise.all(runaways.map(async ([reason, runaway]) => {
    const { end, said, log } = await run(`${WORKLETS}
      require('node:v8').setFlagsFromString('--max-old-space-size=50'); // Pages have their memory already.
      start(1, () => {
        ui(${runaway}, { inner: worklet(() => { for (let i = 0; i < 1e6; i++); }) });
        shell.destroyWindow(1);
        start(2, () => ui(() => {
          const { done } = jsThis._closure;
          setTimeout(() => done.__callAsync(jsThis), 0);
        }, { done: (left) => {
          say(left);
          shell.destroyWindow(2);
        } }));
      });`);
    eq([end, said], [0, [[{}]]], log);
    ok(log.includes(`A worklet ${reason} and was ended: test.js:`), log);
  }));
});

test('a worklet that never returns is ended once, or twice if it asks for itself', async () => {
  const ways = [
    ['W.startMapper(1, runaway, [value], []);', 1],
    ['computed.installGetter(runaway, [value]);', 1],
    [`ui(() => {
      const { runaway } = jsThis._closure;
      const next = () => {
        workletUIModule.requestFrame(1, () => next()); // Another function each time.
        runaway();
      };
      next();
    }, { runaway });`, 2],
  ];
  await Promise.all(ways.map(async ([way, runs]) => {
    const { end, said, log } = await run(`${WORKLETS}
      start(1, () => {
        const value = W.makeMutable(0), computed = W.makeMutable(0);
        const runaway = worklet(() => {
          globalThis.runs = (globalThis.runs ?? 0) + 1;
          while (true);
        });
        ${way}
        const change = () => {
          value.value++;
          ui(() => {
            const { heard } = jsThis._closure;
            workletUIModule.requestFrame(1, () => heard.__callAsync(runs));
          }, { heard: (runs) => {
            if (value.value < 3) return change();
            say(runs, computed.value);
            shell.destroyWindow(1);
          } });
        };
        change();
      });`);
    eq([end, said], [0, [[runs, 0]]], way + log);
  }));
});

test('animations that share their frames go on when one of them never returns', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    start(1, () => {
      ui(() => {
        let steps = [];
        const run_all = () => {
          const now = steps;
          steps = [];
          for (const step of now) step();
        };
        globalThis.nextFrame = (step) => { // Only the first asks for the frame.
          if (steps.push(step) === 1) workletUIModule.requestFrame(1, run_all);
        };
        const { heard } = jsThis._closure, start = Date.now();
        const move = () => {
          nextFrame(move);
          if (Date.now() - start > 5500) heard.__callAsync();
        };
        move();
        nextFrame(() => { while (true); });
      }, { heard: () => {
        say('moves');
        process.exit();
      } });
      setTimeout(process.exit, 20e3, 1);
    });`);
  eq([end, said], [0, [['moves']]], log);
});

test('a mapper that finds the memory full goes on once there is room again', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    require('node:v8').setFlagsFromString('--max-old-space-size=50');
    start(1, () => {
      const value = W.makeMutable(0);
      ui(() => Object.assign(globalThis, { kept: [], is_ended: false }));
      W.startMapper(1, worklet(() => {
        is_ended = jsThis._closure.value.value > 0; // Unless it comes to its last line.
        kept.push(Array.from({ length: 1e4 }, () => ({})));
        is_ended = false;
      }, { value }), [value], []);
      setInterval(() => {
        value.value++;
        ui(() => {
          if (is_ended) globalThis.made_room = kept = [];
          else if (globalThis.made_room?.length > 0) jsThis._closure.done.__callAsync();
        }, { done: () => {
          say('goes on');
          process.exit();
        } });
      }, 5);
      setTimeout(process.exit, 20e3, 1);
    });`);
  eq([end, said], [0, [['goes on']]], log);
  ok(log.includes('A worklet filled the memory and was ended: test.js:'), log);
});

test('worklets that keep all memory leave pages theirs', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    require('node:v8').setFlagsFromString('--max-old-space-size=50');
    start(1, () => {
      for (let i = 0; i < 9; i++) {
        ui(() => { for (globalThis.kept ??= []; ; kept.push(Array.from({ length: 1000 }, () => 0))); });
      }
      show(1, () => {
        say('shown');
        shell.destroyWindow(1);
      });
    });`);
  eq([end, said], [0, [['shown']]], log);
});

test('worklets go on beside one that keeps many bytes', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    start(1, () => {
      ui(() => { globalThis.kept = Array.from({ length: 6 }, () => new Uint8Array(1e8)); });
      ui(() => {
        const { done } = jsThis._closure, start = Date.now();
        const f = () => {
          for (const begin = Date.now(); Date.now() - begin < 5;);
          // V8 looks at what runs once a second.
          if (Date.now() - start < 2500) setTimeout(f, 0);
          else done.__callAsync();
        };
        f();
      }, { done: () => {
        say('done');
        shell.destroyWindow(1);
      } });
    });`);
  eq([end, said], [0, [['done']]], log);
});

test('functions that ask for two more of their kind leave room for others', async () => {
  for (const ask of ['setTimeout(f, 1)', 'workletUIModule.requestFrame(1, f)']) {
    const { end, said, log } = await run(`${WORKLETS}
      start(1, () => {
        ui(() => {
          const f = () => { ${ask}; ${ask}; };
          f();
        });
        setTimeout(() => ui(() => {
          const { done } = jsThis._closure;
          setTimeout(() => done.__callAsync(), 0);
        }, { done: () => {
          say('heard');
          shell.destroyWindow(1);
        } }), 1000);
      });`);
    eq([end, said], [0, [['heard']]], log);
    ok(log.includes('10000 functions of worklets wait'), log);
  }
});

test('windows close while their mappers run', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    const windows = ${Number(process.env.WINDOWS ?? 8)}, memory = [];
    const next = (id) => start(id, () => {
      const z = keep_moving(id);
      const wait = setInterval(() => {
        if (z.value < 3) return;
        clearInterval(wait);
        shell.destroyWindow(id);
        memory.push(process.memoryUsage().rss / 2 ** 20);
        if (id < windows) next(id + 1); else say(memory[4], memory.at(-1));
      }, 1);
    });
    next(1);`);
  eq(end, 0, log);
  const [[after_five, at_the_end]] = said;
  // The address sanitizer keeps memory that has been freed.
  if (!process.env.LD_PRELOAD) ok(at_the_end < after_five * 1.2, `${after_five} MB, then ${at_the_end} MB`);
});

test('what worklets have captured goes with them', async () => {
  const { end, said, log } = await run(`${WORKLETS}
    start(1, async () => {
      const before = process.memoryUsage().rss;
      for (let i = 0; i < 1000; i++) {
        const captured = String(i).padEnd(250e3);
        W.stopMapper(1, W.startMapper(1, worklet(() => jsThis._closure.captured, { captured }), [], []));
        // The UI thread lets go of them, when it comes to that.
        if (i % 50 === 0) await new Promise((done) => ui(() => jsThis._closure.done.__callAsync(), { done: () => done() }));
      }
      say((process.memoryUsage().rss - before) / 2 ** 20);
      shell.destroyWindow(1);
    });`);
  eq(end, 0, log);
  if (!process.env.LD_PRELOAD) ok(said[0][0] < 180, `${said[0][0]} MB more`);
});

test('a function of the page warns when a worklet calls it', async () => {
  const { log, said } = await run(`${WORKLETS}
    start(1, () => {
      function f(...values) {
        say(...values);
        shell.destroyWindow(1);
      }
      ui(() => {
        const { f } = jsThis._closure;
        f(1);
        f.__callAsync(1, 2);
      }, { f });
    });`);
  eq(said, [[1, 2]]);
  const warning = '\nWarn: Tried to synchronously call function {f} from a different thread.\n\n' +
    'Occurred in worklet location: test.js\nPossible solutions are:\n' +
    'a) If you want to synchronously execute this method, mark it as a Worklet\n' +
    'b) If you want to execute this method on the JS thread, wrap it using runOnJS ';
  ok(log.includes(warning), log);
});
