// Pages that look the same in a browser: each element is [style, ...elements in it] or [style, text].
// After a change, scripts/record_pages.js draws them anew.
'use strict';

const box = (style) => [`width:60px;height:60px;margin:8px;${style}`];
const row = (...children) => ['display:flex;flex-direction:row;flex-wrap:wrap', ...children];

exports.WIDTH = 375;
exports.HEIGHT = 667;
exports.ROOT = 'display:block;width:375px;height:667px;position:relative;overflow:hidden;' +
  'font-family:"Noto Sans";font-size:16px;line-height:20px;color:#222;background-color:#fff';

exports.cases = {
  boxes: [
    row(
      box('background-color:#c33'),
      box('border:4px solid #36c;background-color:#fec;box-sizing:border-box'),
      box('border:4px solid #36c;border-radius:16px;box-sizing:border-box'),
      box('border-width:8px 2px 4px 6px;border-style:solid;border-color:#c33 #3c3 #33c #cc3;box-sizing:border-box'),
      box('border-radius:30px;background-color:#395')),
    row(
      box('background-image:linear-gradient(45deg,#f00,#ff0 30%,#00f)'),
      box('background-image:radial-gradient(circle,#f00,#00f)'),
      box('background-image:conic-gradient(#f00,#0f0,#00f)'),
      box('background-color:#fff;box-shadow:0 3px 8px rgba(0,0,0,0.5)'),
      box('background-color:#fff;box-shadow:inset 0 3px 8px rgba(0,0,0,0.5);border-radius:12px'),
      box('border:6px solid #000;background-image:linear-gradient(#000,#000);border-radius:50%;box-sizing:border-box'),
      box('background-image:linear-gradient(90deg,#f00,#ff0);background-size:13.3px 13.3px')),
    row(
      ['width:60px;height:60px;margin:8px;overflow:hidden;border-radius:20px;background-color:#ddd',
        ['width:40px;height:40px;background-color:#c30']],
      ['width:60px;height:60px;margin:8px;opacity:0.5;background-color:#ddd',
        ['width:40px;height:40px;background-color:#c30']],
      ['width:60px;height:60px;margin:8px;transform:rotate(30deg) scale(0.8);background-color:#096'],
      ['width:60px;height:60px;margin:8px;filter:blur(3px);background-color:#096'],
      ['width:60px;height:60px;margin:8px;filter:grayscale(1);background-color:#c30']),
    ['display:flex;flex-direction:row;justify-content:space-between;align-items:center;height:80px;padding:0 10px;background-color:#eef',
      ['width:30px;height:30px;background-color:#36c'],
      ['flex:1;height:50px;margin:0 10px;background-color:#9bd'],
      ['width:20%;height:20px;background-color:#36c']],
    row(
      box('border:6px solid #ddd;border-top-color:#3a3;border-radius:50%;box-sizing:border-box'),
      box('border:6px solid transparent;border-bottom-color:#c33;border-radius:12px;box-sizing:border-box'),
      box('border-width:1px 12px 4px 0;border-style:solid;border-color:#36c;border-radius:20px;box-sizing:border-box')),
    ['position:absolute;right:10px;bottom:10px;width:50%;height:40px;z-index:2;background-color:rgba(255,0,0,0.5)'],
    ['position:absolute;right:30px;bottom:30px;width:100px;height:60px;background-color:#00f'],
  ],
  text: [
    ['margin:10px;font-size:24px;line-height:30px;font-weight:bold', 'A headline'],
    ['margin:10px', 'Words that fill more than one line of the page, so that they have to be broken somewhere.'],
    ['margin:10px;text-align:center;color:#c33', 'In the middle'],
    ['margin:10px;text-align:right;text-decoration:underline', 'To the right'],
    ['margin:10px;letter-spacing:3px', 'Letters apart'],
    ['display:flex;flex-direction:column;align-items:center',
      ['text-align:center', 'Words in the middle that need more than one line, though nothing else tells how wide they are.']],
    ['margin:10px;padding:10px;border:1px solid #999;width:140px;box-sizing:border-box', 'In a narrow box with a border'],
  ],
  languages: [
    ['display:flex;flex-direction:row;flex-wrap:wrap;font-family:"Noto Sans","Noto Sans CJK SC","Noto Sans Arabic",' +
      '"Noto Sans Hebrew","Noto Sans Thai","Noto Sans Devanagari","Noto Color Emoji"',
      ...[
        'He said “yes” (and more): a well-known, state-of-the-art test about 50% off.',
        '„Größe“ heißt Maß, so sagt man: ‚schön‘ und »gut« sind Schifffahrten.',
        '今天天气很好，我们去公园散步。他说：“我叫小明”，这是一个测试。',
        '吾輩は猫である。ちょっと待って、キャッシュとニャーニャー、データベース。',
        '모든 인간은 태어날 때부터 자유로우며 그 존엄과 권리에 있어 동등하다.',
        'มนุษย์ทั้งหลายเกิดมามีอิสระและเสมอภาคกันในเกียรติศักดิ์และสิทธิ',
        'सभी मनुष्यों को गौरव और अधिकारों के मामले में जन्मजात स्वतन्त्रता प्राप्त है।',
        '👨‍👩‍👧‍👦😀😃👍🏽🇩🇪🇫🇷❤️ hello 😀 world 👋🏻👋🏼 “🙂” (🎉)',
      ].map((text) => ['width:150px;height:110px;margin:8px', text]),
      ...[
        'يولد جميع الناس أحرارًا متساوين في الكرامة والحقوق وعليهم أن يعامل بعضهم بعضًا.',
        'כל בני האדם נולדו בני חורין ושווים בערכם ובזכויותיהם, כולם חוננו בתבונה.',
      ].map((text) => ['width:150px;height:110px;margin:8px;direction:rtl;text-align:right', text])],
  ],
};
