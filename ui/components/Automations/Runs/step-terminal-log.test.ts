import type { AutomationDebugStep } from '@shared/automations/records.ts'
import { expect, test } from 'vitest'
import { findStepTerminalLog } from './step-terminal-log.ts'

const step = (nodeType: string, output: object, more: object = {}) =>
  ({
    nodeType,
    output: { value: output },
    inputs: { value: { scriptId: 'asked' } },
    ...more,
  }) as AutomationDebugStep

test.each([
  [
    'a stored log, even an empty one',
    step('runScriptAction', { terminalLog: '' }),
    { terminalKey: null, text: '' },
  ],
  [
    "the terminal of the step's script",
    step('runScriptAction', {}),
    { terminalKey: 'script:asked', text: '' },
  ],
  [
    "the step's own terminal first",
    step('runShellCommandAction', { key: 'b' }, { runtimeTarget: { kind: 'terminalSession', key: 'a' } }),
    { terminalKey: 'a', text: '' },
  ],
  [
    'both outputs of a command, on lines of their own',
    step('readShellOutputAction', { stdout: 'out', stderr: 'bad' }),
    { terminalKey: null, text: 'out\nbad' },
  ],
  ['no log for a step without output', step('branchAction', { stdout: 'x' }), null],
])('%s', (_, given, log) => expect(findStepTerminalLog(given)).toEqual(log))
