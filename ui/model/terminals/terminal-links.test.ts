import { expect, test } from 'vitest'
import { findLinksInText } from './terminal-links.ts'

const describe = (text: string) =>
  findLinksInText(text, '/work/app').map(({ start, end, link }) => {
    const target =
      link.kind === 'url' ? link.url : [link.path, link.line, link.column].filter(Boolean).join('|')
    return `${text.slice(start, end)} -> ${target}`
  })

test.each([
  ['src/main.c:12:5: error: expected ;', ['src/main.c:12:5 -> /work/app/src/main.c|12|5']],
  ['  --> lib/a.rs:3:1', ['lib/a.rs:3:1 -> /work/app/lib/a.rs|3|1']],
  ['main.c:12:5: warning', ['main.c:12:5 -> /work/app/main.c|12|5']],
  ['at fn (/srv/x.js:7:2)', ['/srv/x.js:7:2 -> /srv/x.js|7|2']],
  ['see ../docs/a.md#L4-L9.', ['../docs/a.md#L4-L9 -> /work/docs/a.md|4']],
  ['open file:///tmp/a%20b.txt', ['file:///tmp/a%20b.txt -> /tmp/a b.txt']],
  ['Local: http://localhost:5173/', ['http://localhost:5173/ -> http://localhost:5173/']],
  ['(see https://x.dev/a(b), ok)', ['https://x.dev/a -> https://x.dev/a']],
  ['and/or 10/12/2025 12:30:05 v1.2.3', []],
])('%s', (text, links) => expect(describe(text)).toEqual(links))
