// Draws the first page of the tea shop, taps the "+" of two teas, draws it again, and opens the cart.
// node draw.js PROGRAMS COMPILED-STYLESHEETS OUTPUT-FOLDER
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const zlib = require('node:zlib');
const { setTimeout: sleep } = require('node:timers/promises');
const { hearTaps, openMenu, openCart } = require('./tea-shop/app.js');

const [programs, sheets, output] = process.argv.slice(2).map((argument) => path.resolve(argument));
const WINDOW = 1, MENU = 1, CART = 2, RATIO = 2, WIDTH = 375, HEIGHT = 667;

// What the app names lies with its compiled stylesheets or in its own folder.
function read(name) {
  const found = [sheets, path.join(__dirname, 'tea-shop')].map((folder) => path.join(folder, name))
    .find((file) => fs.existsSync(file));
  return found ? fs.readFileSync(found) : Buffer.alloc(0);
}

function savePicture(frame, file) {
  const width = WIDTH * RATIO, height = HEIGHT * RATIO;
  const rows = Buffer.alloc((width * 4 + 1) * height);
  for (let y = 0; y < height; y++) frame.copy(rows, y * (width * 4 + 1) + 1, 8 + y * width * 4, 8 + (y + 1) * width * 4);
  const chunk = (name, data) => {
    const body = Buffer.concat([Buffer.from(name), data]);
    const ends = [Buffer.alloc(4), Buffer.alloc(4)];
    ends[0].writeUInt32BE(data.length);
    ends[1].writeUInt32BE(crc32(body));
    return Buffer.concat([ends[0], body, ends[1]]);
  };
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 6], 8); // Eight bits each of red, green, blue and alpha.
  fs.writeFileSync(file, Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), chunk('IHDR', header),
    chunk('IDAT', zlib.deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]));
}

function crc32(bytes) {
  let crc = ~0;
  for (const byte of bytes) {
    crc ^= byte;
    for (let bit = 0; bit < 8; bit++) crc = crc >>> 1 ^ (crc & 1 ? 0xedb88320 : 0);
  }
  return ~crc >>> 0;
}

async function main() {
  const addon = path.join(programs, 'tarnwell.node');
  require(addon);
  const shell = new TarnwellShell();
  shell.setSendLogCallback(() => {});
  // The count of finished frames, then the pixels of the last one.
  const frame = Buffer.from(new ArrayBuffer(8 + WIDTH * RATIO * HEIGHT * RATIO * 4));
  shell.setLoadResourceCallback(({ path: name }) => read(name));
  shell.setLoadResourceAsyncCallback(({ path: name, request_id: id }) => shell.notifyResourceLoad(id, read(name)));

  await new Promise((ready) => {
    shell.setNotifyWindowReadyCallback(ready);
    shell.createWindow(WINDOW, programs, WIDTH, HEIGHT, RATIO, true, frame.buffer, addon);
  });
  const touches = new Map();
  hearTaps(touches);
  const look = { backgroundColorContent: '#f6f3ec' };
  const routeDone = () => new Promise((done) => shell.setNotifyRouteDoneCallback(done));
  const tap = async (element) => {
    const box = await new Promise((answer) => element.getBoundingClientRect(answer));
    shell.dispatchTouchStartEvent(WINDOW, box.left + box.width / 2, box.top + box.height / 2);
    shell.dispatchTouchEndEvent(WINDOW, box.left + box.width / 2, box.top + box.height / 2);
  };
  // Images come late and pages move in: the picture is finished when nothing in it has changed for a while,
  // though not for as long as the 0.5 s after which a field's cursor blinks.
  const save = async (name) => {
    for (let last; !last?.equals(frame); await sleep(300)) last = Buffer.from(frame);
    savePicture(frame, path.join(output, name));
  };

  const menu_page = new TarnwellGlobal.PageContext(MENU, WINDOW);
  let cart_page; // A page ends with its context.
  const menu = openMenu(menu_page, touches, () => {
    cart_page = new TarnwellGlobal.PageContext(CART, WINDOW);
    openCart(cart_page);
    shell.notifyNavigateTo(WINDOW, CART, 1, look);
    cart_page.startRender(() => {});
  });
  const menu_shown = routeDone();
  shell.notifyAppLaunch(WINDOW, MENU, look);
  menu_page.startRender(() => {});
  await menu_shown;
  await save('menu.png');
  await tap(menu.steppers[0]);
  await tap(menu.steppers[2]);
  await save('menu-with-tea.png');
  const cart_shown = routeDone();
  await tap(menu.order);
  await cart_shown;
  await save('cart.png');
  shell.destroyWindow(WINDOW);
}

main();
