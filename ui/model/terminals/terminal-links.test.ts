import { expect, test } from 'vitest'
import { findLinksInLines, findLinksInText, type LinkOptions, parseFileReference } from './terminal-links.ts'

const describe = (text: string, cwd = '/work/app', options?: LinkOptions) =>
  findLinksInText(text, cwd, options).map(({ startOffset, endOffset, link }) => {
    const target =
      link.kind === 'url' ? link.url : [link.path, link.line, link.column].filter(Boolean).join('|')
    return `${text.slice(startOffset, endOffset)} -> ${target}`
  })

test.each([
  ['src/main.c:12:5: error: expected ;', ['src/main.c:12:5 -> /work/app/src/main.c|12|5']],
  ['  --> lib/a.rs:3:1', ['lib/a.rs:3:1 -> /work/app/lib/a.rs|3|1']],
  [
    'src/äö/b.ts:3 Übersicht.md:7',
    ['src/äö/b.ts:3 -> /work/app/src/äö/b.ts|3', 'Übersicht.md:7 -> /work/app/Übersicht.md|7'],
  ],
  ['main.c:12:5: warning', ['main.c:12:5 -> /work/app/main.c|12|5']],
  ['./cart.ts:41:export function', ['./cart.ts:41 -> /work/app/cart.ts|41']],
  ['/srv/x.js:7:2:a: 3', ['/srv/x.js:7:2 -> /srv/x.js|7|2']],
  ['at fn (/srv/x.js:7:2)', ['/srv/x.js:7:2 -> /srv/x.js|7|2']],
  ['see ../docs/a.md#L4-L9.', ['../docs/a.md#L4-L9 -> /work/docs/a.md|4']],
  ['./src/c#/a.cs:10-20', ['./src/c#/a.cs:10-20 -> /work/app/src/c#/a.cs|10']],
  ['open file:///tmp/a%20b.txt', ['file:///tmp/a%20b.txt -> /tmp/a b.txt']],
  [
    'file:///C:/x%20y.txt file://server/share/a',
    ['file:///C:/x%20y.txt -> C:/x y.txt', 'file://server/share/a -> //server/share/a'],
  ],
  [
    'C:\\src\\a.cs:4 \\\\host\\b.txt',
    ['C:\\src\\a.cs:4 -> C:\\src\\a.cs|4', '\\\\host\\b.txt -> \\\\host\\b.txt'],
  ],
  ['Local: http://localhost:5173/', ['http://localhost:5173/ -> http://localhost:5173/']],
  ['(see https://x.dev/a(b), ok)', ['https://x.dev/a -> https://x.dev/a']],
  ['http://me:pw@x.dev/', ['http://me:pw@x.dev/ -> http://me:pw@x.dev/']],
  ['orvo://task/p1/3, orvo://nothing/src/a.c:3', ['orvo://task/p1/3 -> orvo://task/p1/3']],
  ['src/app/[id]/page.tsx:5:1', ['src/app/[id]/page.tsx:5:1 -> /work/app/src/app/[id]/page.tsx|5|1']],
  [
    'me@host:~/work/app$ cat ~/a.txt ~/.config/b.toml:3',
    ['~/a.txt -> ~/a.txt', '~/.config/b.toml:3 -> ~/.config/b.toml|3'],
  ],
  ['src/äö/b.ts:3 é.c:2:1', ['src/äö/b.ts:3 -> /work/app/src/äö/b.ts|3', 'é.c:2:1 -> /work/app/é.c|2|1']],
  ['见src/main.c:12', ['src/main.c:12 -> /work/app/src/main.c|12']],
  ['File "tools/prog.py", line 12, in <module>', ['"tools/prog.py", line 12 -> /work/app/tools/prog.py|12']],
  [
    'File "C:\\Users\\Ana Maria\\a.py", line 7',
    ['"C:\\Users\\Ana Maria\\a.py", line 7 -> C:\\Users\\Ana Maria\\a.py|7'],
  ],
  ['  at A.Add() in C:\\shop\\Cart.cs:line 12', ['C:\\shop\\Cart.cs:line 12 -> C:\\shop\\Cart.cs|12']],
  [
    'see C:\\shop\\Cart.cs:line 12, not C:\\, ..\\a.ts:3 or D:\\b.ts(3,4): warning',
    [
      'C:\\shop\\Cart.cs:line 12 -> C:\\shop\\Cart.cs|12',
      '..\\a.ts:3 -> /work/a.ts|3',
      'D:\\b.ts(3,4) -> D:\\b.ts|3|4',
    ],
  ],
  [
    'Program.cs(12,5): error CS1002: ; expected [C:\\Ana Maria\\shop.csproj]',
    [
      'Program.cs(12,5) -> /work/app/Program.cs|12|5',
      'C:\\Ana Maria\\shop.csproj -> C:\\Ana Maria\\shop.csproj',
    ],
  ],
  ['src/a.ts(3,7): error TS2322: f(1): no', ['src/a.ts(3,7) -> /work/app/src/a.ts|3|7']],
  [
    '  1>C:\\Program Files (x86)\\x\\a.h(12): warning',
    ['C:\\Program Files (x86)\\x\\a.h(12) -> C:\\Program Files (x86)\\x\\a.h|12'],
  ],
  [
    'C:\\a.txt and D:\\Ana Maria\\b.ts:4 to ..\\c\\d.txt:1',
    [
      'C:\\a.txt -> C:\\a.txt',
      'D:\\Ana Maria\\b.ts:4 -> D:\\Ana Maria\\b.ts|4',
      '..\\c\\d.txt:1 -> /work/c/d.txt|1',
    ],
  ],
  ['File "<stdin>", line 1, in <module>', []],
  ['port is : /dev/ttyUSB0', []],
  ['and/or 10/12/2025 12:30:05 v1.2.3 src/app.txt', []],
])('%s', (text, links) => expect(describe(text)).toEqual(links))

test('options and the working folder decide which texts are links', () => {
  const options = { allowLinelessRelative: true }
  expect(describe('in src/app.txt or src/app', '/w', options)).toEqual(['src/app.txt -> /w/src/app.txt'])
  expect(describe('..\\a.cs:3', 'C:\\work\\app')).toEqual(['..\\a.cs:3 -> C:/work/a.cs|3'])
  const recipes = '/home/oma/Rezepte für Oma (1)'
  expect(describe(`${recipes}/Fotos, ${recipes}/src/a.js:3:1 /srv/b.js`, recipes)).toEqual([
    `${recipes}/Fotos -> ${recipes}/Fotos`,
    `${recipes}/src/a.js:3:1 -> ${recipes}/src/a.js|3|1`,
    '/srv/b.js -> /srv/b.js',
  ])
  expect(parseFileReference('(src/app.txt:12:3),')).toEqual({ path: 'src/app.txt', line: 12, column: 3 })
  expect(parseFileReference(`/${'a'.repeat(200)}`)).toBeNull()
  expect(parseFileReference('C:\\Ana Maria\\a.ts:3')).toMatchObject({ path: 'C:\\Ana Maria\\a.ts', line: 3 })
  expect(parseFileReference('C:\\git.exe commit a.ts')).toBeNull()
})

test('finds a link that continues in the next row', () => {
  const rows = [
    { text: 'x', isWrapped: false },
    { text: 'at /srv/', isWrapped: false },
    { text: 'x.js:7 ok', isWrapped: true },
  ]
  expect(findLinksInLines(rows, null)).toMatchObject([
    { link: { path: '/srv/x.js', line: 7 }, range: { start: { x: 4, y: 2 }, end: { x: 7, y: 3 } } },
  ])
})
