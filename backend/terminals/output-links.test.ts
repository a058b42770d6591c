import { expect, test } from 'vitest'
import { OutputLinks } from './output-links.ts'
import { OutputRing } from './output-ring.ts'

test('web addresses are found as they appear in the terminal, the newest first and each once', () => {
  const links = new OutputLinks()
  const ring = new OutputRing(Buffer.from('see https://docs.example/a.\nhttps://docs.example/a\n'))
  const urls = () => links.of(ring).map(link => link.kind === 'url' && link.url)
  expect(urls()).toEqual(['https://docs.example/a'])
  // The address is printed in two parts, and its port in bold, as some servers do.
  ring.push(Buffer.from('Local: \x1b[36mhttp://local'))
  ring.push(Buffer.from('host:\x1b[1m5173\x1b[22m/\x1b[39m\r\n'))
  expect(urls()).toEqual(['http://localhost:5173/', 'https://docs.example/a'])
  ring.push(Buffer.from('\x1b[H\x1b[2J\x1b[3Jhttp://b.example\n'))
  expect(urls()).toEqual(['http://b.example'])
  // The output is cleared, but the server still runs, so its link stays.
  links.keep(ring)
  const cleared = new OutputRing()
  expect(links.of(cleared)).toHaveLength(1)
  cleared.push(Buffer.from('GET /\n'))
  expect(links.of(cleared)).toHaveLength(1)
})
