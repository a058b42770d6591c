import type { UnfinishedLine } from '@shared/contract/terminals.ts'
import { TELL_LINE } from '@shared/terminals/blocks/prompt-submission.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, effectScope, ref, shallowRef } from 'vue'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import { createPromptComposerModel } from './prompt-composer-model.ts'

const place = vi.hoisted(() => ({ scope: null as { paneId: string } | null }))
vi.mock('@/commands/shortcuts/pane-keyboard.ts', () => ({ mayTakeKeyboard: () => true }))
vi.mock('@/components/Common/Panes/pane-scope.ts', () => ({ usePaneScope: () => place.scope }))
beforeEach(() => {
  place.scope = null
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Opens a composer for a shell. */
function open(hasPrompt = true, paneId = 'pane', bracketedPaste = true) {
  const runtimeKey = ref<string | null>(null)
  const atPrompt = ref(hasPrompt)
  const sawMarks = ref(hasPrompt)
  const blocks = shallowRef<readonly HeldTerminalBlock[]>([])
  const typedAhead = shallowRef<UnfinishedLine | null>(null)
  const written: string[] = []
  let isRunning = true
  const stream = {
    blocks,
    sawMarks,
    atPrompt,
    bracketedPaste: () => bracketedPaste,
    unfinished: shallowRef<UnfinishedLine | null>(null),
    typedAhead,
    isNewShell: ref(false),
    readRecentText: () => Promise.resolve(''),
  }
  const create = () =>
    createPromptComposerModel({
      stream,
      writeInput: data => written.push(data),
      paneId,
      runtimeKey: () => runtimeKey.value,
      projectId: () => null,
      isShellRunning: () => isRunning,
      beginNextShell: () => true,
      focusProcess: () => {},
      onError: () => {},
    })
  const composer = createApp({}).runWithContext(() => effectScope().run(create)!)
  return {
    blocks,
    composer,
    runtimeKey,
    sawMarks,
    typedAhead,
    written,
    begin: (command = '') => {
      blocks.value = [{ id: `${written.length}`, status: 'running', command } as HeldTerminalBlock]
      atPrompt.value = false
    },
    end: () => {
      blocks.value = blocks.value.map(block => ({ ...block, status: 'done' }) as HeldTerminalBlock)
      atPrompt.value = true
    },
    leavePrompt: () => (atPrompt.value = false),
    endShell: () => (atPrompt.value = isRunning = false),
    startShell: () => (atPrompt.value = isRunning = true),
  }
}

test('a line runs with all its characters, also if the shell reports some only after Enter', () => {
  const { begin, composer, end, typedAhead, written } = open()
  composer.submit('sleep 1')
  begin('sleep 1')
  vi.advanceTimersByTime(1000)
  for (const key of 'rm log') composer.notePassed(key)
  typedAhead.value = { text: 'rm lo', at: 1 }
  end()
  composer.text.value += '61'
  composer.submit()
  composer.text.value = 'ls'
  expect(written.slice(1)).toEqual([TELL_LINE])
  typedAhead.value = { text: 'rm log', at: 1 }
  expect(written.slice(2)).toEqual(['\x05\x15rm log61\r'])
  expect(composer.text.value).toBe('ls')
  // A program reads the key that is passed to the terminal.
  begin()
  composer.notePassed('q')
  typedAhead.value = null
  end()
  composer.submit()
  // Only the shell knows whether the key was read. Its answer may take long or never come.
  vi.advanceTimersByTime(2000)
  expect(written.at(-1)).toBe(TELL_LINE)
  vi.advanceTimersByTime(4000)
  expect(written.at(-1)).toBe('\x05\x15ls\r')
})

test('lines are not run one by one without confirmation after a program has read a key', () => {
  const { begin, composer, end, written } = open(true, 'pane', false)
  composer.submit('less notes')
  begin('less notes')
  vi.advanceTimersByTime(1000)
  composer.notePassed('q')
  end()
  vi.advanceTimersByTime(1000)
  composer.text.value = 'cat\nrm notes'
  expect(composer.submit()).toBe(false)
  vi.advanceTimersByTime(9000)
  expect(written).toEqual(['\x05\x15less notes\r'])
})

test('Ctrl+C directly after a command ends the command, and at the prompt it only clears the draft', () => {
  const { begin, composer, end, written } = open()
  composer.submit('sleep 9')
  composer.text.value = 'rm '
  composer.interrupt()
  expect(written).toEqual(['\x05\x15sleep 9\r', '\x03'])
  // The draft is cleared, so that the next command isn't appended to it.
  expect(composer.text.value).toBe('')
  begin()
  end()
  composer.text.value = 'draft'
  composer.interrupt()
  expect(written).toHaveLength(2)
  expect(composer.text.value).toBe('')
})

test('the history begins with the last command, also before its start and if it may contain a secret', async () => {
  const { begin, composer, end } = open()
  composer.submit('grep "token: " notes')
  begin('grep "token: " notes')
  end()
  composer.submit('git log')
  const last = (await composer.history.previous(''))!
  expect([last, await composer.history.previous(last)]).toEqual(['git log', 'grep "token: " notes'])
})

test('changing the folder keeps the draft', () => {
  const { begin, composer, written } = open()
  composer.text.value = 'make'
  composer.changeDirectory('/far')
  begin()
  vi.advanceTimersByTime(1000)
  expect(written).toEqual(['\x05\x15cd /far\r'])
  expect(composer.text.value).toBe('make')
})

test('characters typed ahead are in the composer once, before later ones, though each prompt shows them again', () => {
  const { composer, typedAhead, written } = open()
  typedAhead.value = { text: 'ech', at: 1 }
  composer.takeKeys('o')
  typedAhead.value = { text: 'ech', at: 2 }
  composer.takeKeys(' one\x1b[?1;2c')
  expect(composer.text.value).toBe('echo one')
  composer.takeKeys('\r')
  expect(written).toEqual(['\x05\x15echo one\r'])
})

test('a command submitted after the shell has ended runs in the next shell', () => {
  const { composer, endShell, startShell, written } = open()
  endShell()
  composer.text.value = 'echo back'
  composer.submit()
  expect([composer.text.value, written]).toEqual(['', []])
  startShell()
  expect(written).toEqual(['\x05\x15echo back\r'])
  // While no shell is running, submitting a command from the history starts one and keeps the draft.
  endShell()
  composer.text.value = 'draft'
  expect(composer.submit('make')).toBe(true)
  startShell()
  expect([composer.text.value, written.at(-1)]).toEqual(['draft', '\x05\x15make\r'])
})

test('a command that never arrived returns to the composer, unless it has started', () => {
  const { begin, composer } = open()
  composer.submit('make')
  expect([composer.takeBack(), composer.text.value]).toEqual([true, 'make'])
  composer.submit()
  begin('make')
  expect([composer.takeBack(), composer.text.value]).toEqual([false, ''])
})

test('the caret stays in the middle of a draft while another shell replaces the current one', () => {
  const { composer, leavePrompt, startShell, typedAhead } = open()
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const moveTo = vi.fn()
  const editor = { focus() {}, element: () => null, insert() {}, caret: () => 4, moveTo }
  const detach = composer.attach(editor)
  composer.text.value = 'git  --short'
  leavePrompt()
  detach()
  for (const text of ['st', 'status']) typedAhead.value = { text, at: 1 }
  startShell()
  composer.attach(editor)
  expect([composer.text.value, moveTo.mock.calls]).toEqual(['git status --short', [[10]]])
})

test('the editor does not take the focus from a program that started before the editor was there', () => {
  const { composer } = open()
  const focus = vi.fn()
  composer.focus()
  composer.focusProcess()
  composer.attach({ focus, element: () => null, insert() {}, caret: () => 0, moveTo() {} })
  expect(focus).not.toHaveBeenCalled()
})

test('the draft moves to the plain terminal and back', () => {
  const { composer, typedAhead, written } = open()
  typedAhead.value = { text: 'echo', at: 1 }
  composer.text.value = 'echo more'
  composer.handOver()
  expect(written).toEqual(['\x05\x15echo more'])
  for (const text of ['e', 'echo mo', 'echo more']) typedAhead.value = { text, at: 1 }
  expect(composer.text.value).toBe('echo more')
  composer.handOver()
  expect(written).toHaveLength(1)
  // A draft that is cleared in the composer is also cleared at the shell's prompt.
  composer.interrupt()
  composer.handOver()
  expect(written.at(-1)).toBe('\x05\x15')
  typedAhead.value = { text: 'one', at: 1 }
  composer.takeOver()
  composer.text.value += '!'
  typedAhead.value = { text: 'number one', at: 2 }
  expect(composer.text.value).toBe('number one!')
})

function leaveDraft(paneId: string, value: string): void {
  place.scope = { paneId }
  useSharedDrafts().set({ paneId, path: ['terminal-prompt', null, null, paneId], value, lifetime: {} })
}

test('a command typed before the draft of the last window is shown replaces that draft', async () => {
  leaveDraft('late', 'rm -r d')
  const { composer, sawMarks, startShell, typedAhead } = open(false, 'late')
  expect(composer.text.value).toBe('rm -r d')
  for (const key of 'echo') composer.notePassed(key)
  for (const text of ['e', 'echo']) typedAhead.value = { text, at: 1 }
  sawMarks.value = true
  startShell()
  composer.text.value += ' hi'
  expect(composer.text.value).toBe('echo hi')
  expect(await composer.history.previous('')).toBe('rm -r d')
  // A draft that was changed in this window isn't replaced by keys that were typed before.
  const again = open(true, 'late').composer
  again.text.value += '!'
  expect(again.text.value).toBe('echo hi!')

  // After the first command, the person types the next one at once. It begins a new draft, and the old one is in the history.
  leaveDraft('later', 'rm -r d')
  const later = open(false, 'later')
  for (const key of 'make\r') later.composer.notePassed(key)
  later.sawMarks.value = true
  later.startShell()
  later.composer.text.value += 'ls'
  expect(later.composer.text.value).toBe('ls')
  expect(await later.composer.history.previous('')).toBe('rm -r d')
})

test('text that begins with a space continues the draft of the last window', () => {
  leaveDraft('midst', 'git stash &&')
  const { composer, sawMarks, startShell, typedAhead } = open(false, 'midst')
  for (const key of ' git') composer.notePassed(key)
  typedAhead.value = { text: ' git', at: 1 }
  sawMarks.value = true
  startShell()
  composer.text.value += ' status'
  expect(composer.text.value).toBe('git stash && git status')
})

test('the line of a shell stays with that shell while the pane shows another environment', () => {
  place.scope = { paneId: 'envs' }
  const { composer, endShell, leavePrompt, runtimeKey, startShell, typedAhead, written } = open(true, 'envs')
  typedAhead.value = { text: 'ls', at: 1 }
  runtimeKey.value = 'other'
  typedAhead.value = null
  expect(composer.text.value).toBe('')
  runtimeKey.value = null
  typedAhead.value = { text: 'ls', at: 1 }
  expect(composer.text.value).toBe('ls')

  endShell()
  composer.submit('make')
  runtimeKey.value = 'other'
  startShell()
  expect(written).toEqual([])
  runtimeKey.value = null
  leavePrompt()
  startShell()
  expect(written).toHaveLength(1)
})
