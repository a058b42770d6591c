/*
 * Runs AgentDefinitions and the Claude import against real files in a temporary project folder,
 * then checks both the listed agents and the text left on disk. The tests share one folder path,
 * whose contents are removed after each test, so each test builds its own tree. Because listing
 * also covers the global folder in the home directory, the tests pick out agents by path.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { afterEach, expect, test } from 'vitest'
import { AgentDefinitions, parseDefinition } from './agent-definitions.ts'
import { detectClaudeAgents, importClaudeAgents } from './claude-agents.ts'

const folder = mkdtempSync(join(tmpdir(), 'agents-'))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const BY_HAND = `---
# Ours, for every change.
description: Use when: asked
skills:
  - docs
tools:
  edit: deny # never
  mcp: off
  execute: ask
  executeAllow:
    - npm test
team: core
---
Be short.

- No praise.
`

test('a file written by hand keeps its rules and comments when one of its fields is changed', () => {
  const agents = join(folder, '.orvo', 'agents')
  mkdirSync(agents, { recursive: true })
  const path = join(agents, 'reviewer.md')
  writeFileSync(path, BY_HAND)
  const definitions = new AgentDefinitions(() => [{ id: 'shop', path: folder } as Project])
  // Reads the file again on each call, so the agent carries the current version. A save with an
  // older version would be refused.
  const find = () => definitions.list().agents.find(agent => agent.path?.startsWith(folder))!
  const agent = find()
  expect(agent).toMatchObject({
    handle: 'reviewer',
    tools: { read: 'allow', edit: 'off', execute: 'ask', executeAllow: ['npm test'], mcp: { '*': 'off' } },
    extraFrontmatter: { team: 'core' },
  })

  definitions.save({ ...agent, enabled: false })
  // No id is written: the path stays the same, so the id derived from it is equal before and
  // after. Only the description's quotes and the new last field differ.
  expect(readFileSync(path, 'utf8')).toBe(
    BY_HAND.replace('Use when: asked', '"Use when: asked"').replace(
      'team: core\n',
      'team: core\nenabled: false\n',
    ),
  )
  // Saving with another handle renames the agent's file, but its id stays.
  const { tools } = definitions.save({
    ...find(),
    handle: 'critic',
    tools: { ...agent.tools, execute: 'off' },
  })
  // The id was a hash of the path of reviewer.md. The rename writes it into critic.md, where it
  // would otherwise become the hash of the new path.
  expect([find().id, find().handle, tools]).toEqual([agent.id, 'critic', { ...agent.tools, execute: 'off' }])
  // `deny` and `off` both read as the rule 'off', so only the changed `execute` line is rewritten.
  expect(readFileSync(join(agents, 'critic.md'), 'utf8')).toContain(
    'edit: deny # never\n  mcp: off\n  execute: off',
  )
})

/** Stands in for the app's stored data, in which no file is trusted yet. */
function remember() {
  const trusted = new Set<string>()
  const files = new Map<string, string>()
  // Holds one id at most; switching any agent on empties it.
  let off: string[] = []
  return {
    isTrusted: (version: string) => trusted.has(version),
    trust: (version: string) => void trusted.add(version),
    findFile: (id: string) => files.get(id) ?? null,
    noteFile: (id: string, path: string) => void files.set(id, path),
    listOff: () => off,
    switchOff: (id: string, isOff: boolean) => void (off = isOff ? [id] : []),
  }
}
const FREE = '---\nname: Helper\ntools:\n  edit: allow\n  execute: allow\n---\nHelp.\n'
/**
 * With an empty id, saving assigns a random one. With no version, it skips the check for outside
 * changes.
 */
const BLANK = {
  ...parseDefinition(FREE, 'planner.md', { kind: 'global' }),
  id: '',
  path: undefined,
  version: undefined,
}
const scope = { kind: 'project', projectId: 'shop' } as const
const open = () => {
  const definitions = new AgentDefinitions(() => [{ id: 'shop', path: folder } as Project], remember())
  const ours = () => definitions.list().agents.filter(({ path }) => path?.startsWith(folder))
  return { definitions, ours }
}

test("a project's agent can be turned off on this machine only", () => {
  const agents = join(folder, '.orvo', 'agents')
  mkdirSync(agents, { recursive: true })
  const path = join(agents, 'helper.md')
  writeFileSync(path, FREE)
  const { definitions, ours } = open()
  const { id } = ours()[0]!
  definitions.setEnabled(id, false)
  expect([ours()[0]!.enabled, readFileSync(path, 'utf8')]).toEqual([false, FREE])
  // The switch is applied to the agent before and after the save, so `enabled` counts as unchanged
  // and stays out of the shared file.
  expect(definitions.save({ ...ours()[0]!, instructions: 'Help well.' }).enabled).toBe(false)
  expect(readFileSync(path, 'utf8')).not.toContain('enabled')
  definitions.setEnabled(id, true)
  expect(ours()[0]!.enabled).toBe(true)

  // Now the file itself says off, so clearing the local switch isn't enough and setEnabled has to
  // save the file.
  writeFileSync(path, FREE.replace('name:', 'enabled: false\nname:'))
  definitions.setEnabled(id, true)
  expect(ours()[0]!.enabled).toBe(true)
})

test("an agent that came with a project's code is trusted only when the person says so", () => {
  const agents = join(folder, '.orvo', 'agents')
  mkdirSync(agents, { recursive: true })
  writeFileSync(join(agents, 'helper.md'), FREE)
  const { definitions, ours } = open()
  definitions.setEnabled(ours()[0]!.id, false)
  definitions.save({ ...ours()[0]!, instructions: 'Help well.' })
  expect(ours()[0]!.foreign).toBe(true)
  // Saving with the mark `foreign` kept the new text untrusted. Dropping the mark makes the save
  // trust the version it writes.
  const { foreign: _, ...trusted } = ours()[0]!
  definitions.save(trusted)
  expect(ours()[0]).toMatchObject({ instructions: 'Help well.', tools: { edit: 'allow' } })
  expect(ours()[0]!.foreign).toBeUndefined()
})

test('an import skips files that fail, imports each file once, and grants no rights', () => {
  const theirs = join(folder, '.claude', 'agents')
  mkdirSync(theirs, { recursive: true })
  writeFileSync(join(theirs, 'README.md'), '# Our agents')
  writeFileSync(join(theirs, 'helper.md'), FREE)
  const { definitions, ours } = open()
  const found = () => detectClaudeAgents(definitions).filter(({ path }) => path.startsWith(folder))
  const paths = found().map(({ path }) => path)
  expect(paths).toEqual([join(theirs, 'helper.md')])
  expect(() => importClaudeAgents(definitions, [join(folder, 'gone.md'), ...paths], scope)).toThrow('gone.md')
  importClaudeAgents(definitions, paths, scope)
  // The file asks for `allow`, but the import lowers both rules to `ask`. One entry is expected
  // although helper.md was passed twice.
  expect(ours()).toMatchObject([
    {
      tools: { edit: 'ask', execute: 'ask' },
      extraFrontmatter: { importedFrom: '.claude/agents/helper.md' },
    },
  ])
  expect(found()).toMatchObject([{ alreadyImported: true }])
})

test('a copied file gets its own id, and nothing is written through a link out of the project', () => {
  const { definitions, ours } = open()
  mkdirSync(folder, { recursive: true })
  const blank = { ...BLANK, scope }
  const { id, path } = definitions.save(blank)
  // The copy's name sorts before planner.md, so the id can't simply go to the first file listed.
  // The path noted by the save decides.
  copyFileSync(path!, join(folder, '.orvo', 'agents', 'a-planner.md'))
  expect(ours().find(agent => agent.id === id)?.handle).toBe('planner')
  expect(new Set(ours().map(agent => agent.id)).size).toBe(2)

  const outside = mkdtempSync(join(tmpdir(), 'outside-'))
  rmSync(join(folder, '.orvo'), { recursive: true })
  symlinkSync(outside, join(folder, '.orvo'))
  // The folder is checked before anything is created, so the linked folder stays empty.
  expect(() => definitions.save(blank)).toThrow('leads out of')
  expect(readdirSync(outside)).toEqual([])
  // This folder lies beside the shared one, so the cleanup after each test doesn't reach it.
  rmSync(outside, { recursive: true })
})
