import { defaultAgentIn } from '@shared/agent-ids.ts'
import { beforeEach, expect, test } from 'vitest'
import type { AppState } from '@/model/app/app-state.ts'
import { preferredAgent, saveAiPaneLastSettings, usualModel } from './ai-storage.ts'

beforeEach(() => localStorage.clear())

test("a new thread gets the last agent and its model, but not the account of another project's thread", () => {
  const settings = { defaultAiProvider: 'other', defaultAiModel: null } as AppState['settings']
  saveAiPaneLastSettings({ provider: 'claude-acp#bank', model: 'large' })
  expect(preferredAgent(settings)).toEqual({ provider: 'claude-acp' })
  expect(usualModel(settings, 'claude-acp')).toBe('large')
})

test.each([
  ['shop', 'claude-acp'],
  ['bank', 'claude-acp#home'],
  [null, 'claude-acp#home'],
])('the default account yields to the one of the project %s', (projectId, expected) => {
  const agentAccountDefaults = { shop: { 'claude-acp': 'claude-acp#shop' }, bank: { codex: 'codex#bank' } }
  const settings = { defaultAiProvider: 'claude-acp#home', agentAccountDefaults }
  expect(defaultAgentIn(settings, projectId)).toBe(expected)
})
