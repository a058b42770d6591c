import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { cargoScripts } from './cargo-scripts.ts'
import { justScripts } from './just-scripts.ts'
import { makeScripts } from './make-scripts.ts'
import { scanScripts } from './scan-scripts.ts'
import type { ScriptSource } from './script-source.ts'

const root = mkdtempSync(join(tmpdir(), 'orvo-scan-'))
afterAll(() => rmSync(root, { recursive: true, force: true }))

const folder = { path: '/p', relative: '', names: new Set<string>() }
const commands = (source: ScriptSource, text: string) =>
  source.read(text, folder)!.scripts.map(({ command }) => command)

test.each<[string, ScriptSource, string, string[]]>([
  [
    'tasks only',
    makeScripts,
    '.PHONY: all test\nall: app.o\napp.o: app.c\n\tcc\ntest:\n\ttrue',
    ['make all', 'make test'],
  ],
  [
    'no assignments',
    makeScripts,
    'CC := gcc\nx ::= 1\nurl = a:b\nbuild install: dep\n',
    ['make build', 'make install'],
  ],
  ['no patterns', makeScripts, '%.o: %.c\n$(OUT)/x: y\nrun:\r\n\tx', ['make run']],
  [
    'named programs',
    cargoScripts,
    '[package]\nname = "a"\n[[bin]]\nname = "b"\n[dependencies]\nname = "x"',
    ['cargo run --bin b', 'cargo build', 'cargo test', 'cargo check'],
  ],
  [
    'a workspace alone',
    cargoScripts,
    '[workspace]\nmembers = ["a"]',
    ['cargo build', 'cargo test', 'cargo check'],
  ],
  [
    'recipes',
    justScripts,
    'x := "1"\n@lint:\n  a\nbuild mode="dev": lint\nneeds arg:\n',
    ['just lint', 'just build'],
  ],
])('reads %s', (_, source, text, expected) => {
  expect(commands(source, text)).toEqual(expected)
})

test('finds the packages of a workspace, skips what is installed, and outlives broken files and links', async () => {
  const files = {
    'package.json': '{"name":"top","scripts":{"dev":"vite","say it\'s":"echo"}}',
    'pnpm-lock.yaml': '',
    'packages/a/package.json': '{"scripts":{"test":"vitest","bad":1}}',
    'packages/b/package.json': '{"scripts":',
    'packages/c/package.json': 'null',
    'node_modules/x/package.json': '{"scripts":{"no":"no"}}',
    '.git/package.json': '{"scripts":{"no":"no"}}',
  }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
  symlinkSync(root, join(root, 'packages', 'loop'))
  const groups = await scanScripts(root, 'p1')
  expect(groups.map(({ label, scripts }) => [label, scripts.map(({ command }) => command)])).toEqual([
    ['top', ['pnpm run dev', `pnpm run 'say it'\\''s'`]],
    ['a', ['pnpm run test']],
  ])
  expect(groups).toEqual(await scanScripts(root, 'p1'))
})

test('says that the folder is gone instead of finding nothing', async () => {
  await expect(scanScripts(join(root, 'gone'), 'p1')).rejects.toThrow('ENOENT')
})
