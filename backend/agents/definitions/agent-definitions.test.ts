import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { afterEach, expect, test } from 'vitest'
import { AgentDefinitions } from './agent-definitions.ts'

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

test('a file written by hand keeps its rules and its words when the agent is switched off', () => {
  const agents = join(folder, '.orvo', 'agents')
  mkdirSync(agents, { recursive: true })
  const path = join(agents, 'reviewer.md')
  writeFileSync(path, BY_HAND)
  const definitions = new AgentDefinitions(() => [{ id: 'shop', path: folder } as Project])
  const find = () => definitions.list().agents.find(agent => agent.path?.startsWith(folder))!
  const agent = find()
  expect(agent).toMatchObject({
    handle: 'reviewer',
    tools: { read: 'allow', edit: 'off', execute: 'ask', executeAllow: ['npm test'], mcp: { '*': 'off' } },
    extraFrontmatter: { team: 'core' },
  })

  definitions.setEnabled(agent.id, false)
  expect(readFileSync(path, 'utf8')).toBe(
    BY_HAND.replace('Use when: asked', '"Use when: asked"').replace(
      'team: core\n',
      'team: core\nenabled: false\n',
    ),
  )
  // Under another name it is still the same agent.
  const { tools } = definitions.save({
    ...find(),
    handle: 'critic',
    tools: { ...agent.tools, execute: 'off' },
  })
  expect([find().id, find().handle, tools]).toEqual([agent.id, 'critic', { ...agent.tools, execute: 'off' }])
  expect(readFileSync(join(agents, 'critic.md'), 'utf8')).toContain(
    'edit: deny # never\n  mcp: off\n  execute: off',
  )
})
