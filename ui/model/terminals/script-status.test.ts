/*
 * Checks which status is shown for a runtime entry, and then how an entry is found and moved
 * between the two forms of its id. Each row of the table gives the shown status and the fields in
 * which the entry differs from an idle command that has never run.
 */
import { expect, test } from 'vitest'
import {
  aggregateScriptStatus,
  ensureScriptRuntimeEntry,
  paneDisplayStatus,
  scriptRuntimeDisplayStatus,
} from './script-status.ts'
import type { ScriptRuntimeEntry } from './state.ts'

const entry = (fields: Partial<ScriptRuntimeEntry>): ScriptRuntimeEntry => ({
  key: 'script:dev',
  sessionKind: 'command',
  status: 'idle',
  exitCode: null,
  lastExitSuccess: null,
  ownerPaneId: null,
  ...fields,
})

// Exit code 130 counts as an interrupt: a running shell then shows as idle and an exited command
// as stopped, where both would otherwise be failed.
test.each([
  ['idle', {}],
  ['running', { status: 'running' }],
  ['running', { status: 'running', lastExitSuccess: false }],
  ['failed', { status: 'running', lastExitSuccess: false, sessionKind: 'shell' }],
  ['idle', { status: 'running', lastExitSuccess: false, sessionKind: 'shell', exitCode: 130 }],
  ['succeeded', { status: 'running', lastExitSuccess: true, sessionKind: 'shell' }],
  ['running', { status: 'running', sessionKind: 'shell' }],
  ['failed', { status: 'error', lastExitSuccess: true }],
  ['stopped', { status: 'stopped' }],
  ['stopped', { status: 'exited', lastExitSuccess: false, exitCode: 130 }],
  // Git exits with 129 for an unknown option. That is no interrupt.
  ['failed', { status: 'exited', lastExitSuccess: false, exitCode: 129 }],
  ['succeeded', { status: 'stopped', lastExitSuccess: true }],
] as const)('shows %s for %o', (shown, fields) => {
  expect(scriptRuntimeDisplayStatus(entry(fields))).toBe(shown)
})

test('finds a script by its id with or without prefix, and keeps only one entry of it', () => {
  const state = { scriptRuntime: { dev: entry({ key: 'dev', status: 'running' }) }, paneStatuses: {} }
  // This read has to come first, while the entry is still stored under `dev`; the next call moves
  // it to `script:dev`.
  expect(paneDisplayStatus(state, 'script:dev')).toBe('running')
  expect(ensureScriptRuntimeEntry(state, 'script:dev')).toMatchObject({
    key: 'script:dev',
    status: 'running',
  })
  expect(Object.keys(state.scriptRuntime)).toEqual(['script:dev'])
  expect(aggregateScriptStatus(['idle', 'succeeded', 'failed'])).toBe('failed')
})
