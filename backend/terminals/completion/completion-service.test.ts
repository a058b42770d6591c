import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TerminalCommandHistoryEntry } from '@shared/contract/terminal-prompt.ts'
import { currentShellWord } from '@shared/terminals/composer/shell-line.ts'
import { findProgram } from '@system/programs.ts'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { trustRepository } from '../../git/trust.ts'
import { type Database, openDatabase } from '../../storage/database.ts'
import { migrations } from '../../migrations.ts'
import type { Backend } from '../../service.ts'
import { putProject } from '../../workspace/app-data.ts'
import { createTerminalCompletion } from './completion-service.ts'
import { readRestOfLine } from './inline-completion.ts'

let folder: string
let database: Database
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'completion-'))
  mkdirSync(join(folder, 'my files', 'deep'), { recursive: true })
  mkdirSync(join(folder, '@own', 'lib'), { recursive: true })
  mkdirSync(join(folder, '.ssh'))
  writeFileSync(join(folder, '.ssh', 'config'), 'Host shop-live shop-*\n  User me\n')
  vi.stubEnv('HOME', folder)
  vi.stubEnv('ORVO_DATA', join(folder, '.data'))
  vi.stubEnv('SHOP_PORT', '1')
  for (const name of ['main.ts', 'Makefile', '.hidden']) writeFileSync(join(folder, name), '')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' }).trim()
  git('init', '-q')
  trustRepository(folder)
  git('tag', 'v1;id', git('hash-object', '-w', 'main.ts'))
  database = openDatabase(join(folder, '.data'), migrations, () => {})
  const script = (name: string) => ({
    id: name,
    label: name,
    command: `npm run ${name}`,
    cwd: folder,
    sourceType: 'node',
  })
  const group = {
    id: 'g',
    label: 'shop',
    path: folder,
    sourceType: 'node',
    scripts: ['dev', 'test'].map(script),
  }
  putProject(database.documents, { id: 'shop', name: 'shop', path: folder, scriptGroups: [group] })
})
afterAll(() => {
  vi.unstubAllEnvs()
  database.close()
  rmSync(folder, { recursive: true })
})

const earlier = [
  { command: 'git lgo', exitCode: 1, useCount: 1 },
  ...['git log', 'git status', 'npm run dev'].map(command => ({ command, exitCode: 0, useCount: 1 })),
].map(entry => ({ ...entry, lastUsedAtMs: 1 }) as TerminalCommandHistoryEntry)

function openCompletion(cwd: string, entries: TerminalCommandHistoryEntry[]) {
  const completion = createTerminalCompletion({
    backend: { database, folder: join(folder, '.own') } as Backend,
    history: () => ({ runtimeEntries: entries, projectEntries: [], globalEntries: entries }),
    folderOf: () => Promise.resolve(cwd),
  })
  onTestFinished(() => completion.close!())
  return async (prefix: string, manual?: true) => {
    const request = { sessionId: '1', runtimeKey: 'a', projectId: null, limit: 10, manual }
    const found = await completion.handlers.list_terminal_autocomplete_suggestions!({
      request: { ...request, prefix, currentWord: currentShellWord(prefix) },
    })
    return found.map(({ value }) => value)
  }
}

test.each([
  ['git s', ['git status']],
  ['cd app && git l', ['git log', 'git lgo']],
  ['npm run t', ['test']],
  ['git checkout v', ['v1\\;id']],
  ['cat m', ['main.ts', 'my\\ files/', 'Makefile']],
  ['cat .h', ['.hidden']],
  ['cd m', ['my\\ files/']],
  ['./ma', ['./main.ts', './Makefile']],
  ['cat my\\ files/', ['files/deep/']],
  ['cat my\\ fi', ['files/']],
  ['cat "my f', ['files/']],
  ['cat "my files"/d', ['/deep/']],
  ['ls --only=@own/l', ['own/lib/']],
  ['./@o', ['own/']],
  ['ssh me@sh', ['shop-live']],
  ['echo "${SHOP_P', ['SHOP_PORT']],
  ["echo '$SHOP_P", []],
  ['echo "$(cat ma', ['main.ts', 'Makefile']],
  ['echo "a price"', []],
])('%s', async (prefix, expected) => {
  expect(await openCompletion(folder, earlier)(prefix)).toEqual(expected)
})

/** Shell settings that load the completion of `make` only when it is first needed, as bash does with many commands. */
const BASHRC = `alias shop-start='npm start'
_targets() { COMPREPLY=($(compgen -W "$(make -qp | sed -n 's/^\\([a-z]*\\):.*/\\1/p')" -- "$2")); }
_load() { complete -F _targets make; return 124; }
complete -D -F _load
complete -W 'checkout --no-pager' git
`
test.each(['bash', 'zsh', 'fish'].filter(findProgram))(
  'only on request, %s completes aliases, flags and targets, and it runs no command in the line',
  async shell => {
    const shop = join(folder, shell)
    mkdirSync(join(shop, 'tests'), { recursive: true })
    mkdirSync(join(folder, '.config', 'fish'), { recursive: true })
    writeFileSync(join(folder, '.bashrc'), BASHRC)
    // Terminals on macOS open login shells, and there bash reads only this file.
    writeFileSync(join(folder, '.bash_profile'), '. ~/.bashrc\n')
    for (const file of ['.zshrc', '.config/fish/config.fish'])
      writeFileSync(join(folder, file), "alias shop-start='npm start'\n")
    writeFileSync(join(shop, 'Makefile'), 'RAN := $(shell touch ran)\ntell:\n')
    vi.stubEnv('SHELL', findProgram(shell)!)
    const complete = openCompletion(shop, [])

    expect(await complete('make te')).toEqual([])
    expect(await complete('shop-s')).toEqual([])
    expect(existsSync(join(shop, 'ran'))).toBe(false)
    // A request gets no names from a shell that is still starting, so each one is repeated, as a person presses Tab again.
    const onRequest = (prefix: string) => expect.poll(() => complete(prefix, true))
    await onRequest('shop-s').toEqual(['shop-start'])
    await onRequest('git chec').toContain('checkout')
    await onRequest('git --no-pa').toEqual(['--no-pager'])
    await onRequest('cat te').toEqual(['tests/'])
    await onRequest('make -f $(touch typed) te').toEqual(['tests/'])
    await complete('git che&touch${IFS}typed', true)
    expect(existsSync(join(shop, 'typed'))).toBe(false)
    await expect.poll(async () => (await complete('make te', true))[0]).toBe('tell')
    // zsh reads the Makefile itself, and doesn't run make for it.
    expect(existsSync(join(shop, 'ran'))).toBe(shell !== 'zsh')
  },
)

test.each([
  ['git st', 'git status --short', 'atus --short'],
  ['git st', '```sh\ngit status\n```', 'atus'],
  ['git st', 'Run git status', ''],
  ['git st', 'git status\nrm -rf x', 'atus'],
  ['ls ', 'ls a\u202eb\u0007', 'ab'],
])('an agent completes "%s" only if its answer begins the same: %j', (input, answer, rest) => {
  expect(readRestOfLine(input, answer)).toBe(rest)
})
