/*
 * Runs `askAboutNewServers` against a `TestRepository`. `offer` writes the project's `.mcp.json`,
 * `ask` starts the check, and the handler given to `askAboutFilesBy` notes the named servers in
 * `asked` before it returns `answer()`. That function is looked up at each question, so a test can
 * change the reply halfway. The outcome is read from `record`, and `beforeEach` resets the shared
 * state.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../git/test-repository.ts'
import { askAboutFilesBy, requireTrustedFiles } from '../git/trust.ts'
import { askAboutNewServers } from './project-servers.ts'

let repo: TestRepository
let asked: (readonly string[] | undefined)[]
let answer: () => Promise<boolean>
/**
 * The home folder lies inside the test's folder, so the settings of whoever runs the tests aren't
 * consulted.
 */
const ask = (cwd = repo.cwd) => {
  const home = join(repo.folder, 'home')
  return askAboutNewServers(cwd, process.platform === 'win32' ? { USERPROFILE: home } : { HOME: home })
}
const offer = (...names: string[]) =>
  repo.write(
    '.mcp.json',
    JSON.stringify({ mcpServers: Object.fromEntries(names.map(name => [name, { command: name }])) }),
  )
const record = () => join(repo.cwd, '.claude', 'settings.local.json')

beforeEach(() => {
  repo = new TestRepository()
  asked = []
  answer = async () => true
  askAboutFilesBy(({ servers }) => {
    asked.push(servers)
    return answer()
  })
  offer('docs')
  repo.commit('first')
})
afterEach(() => repo.remove())

test("each new MCP server of a project is asked about once, and Claude Code's own record keeps the answer", async () => {
  mkdirSync(join(repo.cwd, '.claude'))
  writeFileSync(record(), '{"permissions":{"allow":["Bash(ls)"]}}')
  // Both calls find `docs` new and wait for one question. The later one checks again after the
  // answer, so the record names `docs` once.
  await Promise.all([ask(), ask()])
  offer('docs', 'database')
  answer = async () => false
  const worktree = join(repo.folder, 'tree')
  repo.git('worktree', 'add', '-q', worktree)
  // The worktree holds the committed file, which names only `docs`, so the newer one is copied.
  writeFileSync(join(worktree, '.mcp.json'), readFileSync(join(repo.cwd, '.mcp.json')))
  await ask(worktree)
  await ask()
  expect(asked).toEqual([['docs'], ['database']])
  expect(JSON.parse(readFileSync(record(), 'utf8'))).toEqual({
    permissions: { allow: ['Bash(ls)'] },
    enabledMcpjsonServers: ['docs'],
    disabledMcpjsonServers: ['database'],
  })
})

test('who trusts the files of a project also trusts the MCP servers that they name, but no later ones', async () => {
  repo.trust()
  await requireTrustedFiles(repo.cwd)
  await ask()
  offer('docs', 'database')
  await ask()
  expect(asked).toEqual([['database']])
  offer('theirs')
  repo.git('update-ref', 'refs/heads/fix', repo.receive('refs/theirs'))
  repo.git('switch', '-q', 'fix')
  await requireTrustedFiles(repo.cwd)
  await ask()
  // The `undefined` comes from `requireTrustedFiles`, whose question names no servers.
  expect(asked).toEqual([['database'], undefined])
})

test('answers that were given in a terminal count, and no answer is none', async () => {
  answer = () => Promise.reject(new Error('Orvo ends.'))
  await expect(ask()).rejects.toThrow('Orvo ends.')
  expect(existsSync(record())).toBe(false)
  mkdirSync(join(repo.folder, 'home', '.claude'), { recursive: true })
  writeFileSync(join(repo.folder, 'home', '.claude', 'settings.json'), '{"enableAllProjectMcpServers":true}')
  await ask()
  // The one entry is the question that failed before.
  expect(asked).toHaveLength(1)
})
