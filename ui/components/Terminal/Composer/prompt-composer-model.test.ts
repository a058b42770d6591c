import type { UnfinishedLine } from '@shared/contract/terminals.ts'
import { TELL_LINE } from '@shared/terminals/blocks/prompt-submission.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, effectScope, ref, shallowRef } from 'vue'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import { createPromptComposerModel } from './prompt-composer-model.ts'

const place = vi.hoisted(() => ({ scope: null as { paneId: string } | null }))
vi.mock('@/components/Workspace/Panes/pane-scope.ts', () => ({ usePaneScope: () => place.scope }))
beforeEach(() => {
  place.scope = null
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** A composer at the prompt of a shell that may have other views. */
function open(hasPrompt = true, paneId = 'pane', bracketedPaste = true) {
  const runtimeKey = ref<string | null>(null)
  const atPrompt = ref(hasPrompt)
  const sawMarks = ref(hasPrompt)
  const blocks = shallowRef<readonly HeldTerminalBlock[]>([])
  const unfinished = shallowRef<UnfinishedLine | null>(null)
  const typedAhead = shallowRef<UnfinishedLine | null>(null)
  const written: string[] = []
  let isRunning = true
  const stream = {
    blocks,
    sawMarks,
    atPrompt,
    bracketedPaste: () => bracketedPaste,
    unfinished,
    typedAhead,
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
    unfinished,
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

test('text typed before, during and after a command makes one line in the right order', () => {
  const { begin, composer, end, typedAhead, written } = open()
  composer.submit('true')
  composer.text.value = 'ec'
  begin()
  expect(composer.ownsKeys()).toBe(false)
  composer.notePassed('h')
  end()
  expect(composer.ownsKeys()).toBe(true)
  composer.text.value += 'o'
  typedAhead.value = { text: 'h', at: 1 }
  composer.submit()
  expect(written).toEqual(['\x05\x15true\r', '\x05\x15echo\r'])
})

test('Enter runs text that a program has not read, before the shell has reported it', () => {
  const { begin, composer, end, typedAhead, written } = open()
  composer.submit('vi')
  begin()
  composer.notePassed('ls')
  end()
  composer.submit()
  expect(written.at(-1)).toBe(TELL_LINE)
  typedAhead.value = { text: 'ls', at: 1, isWhole: true }
  expect(written.at(-1)).toBe('\x05\x15ls\r')
})

test('the first Enter does not run the rest of a line whose beginning went to a lost program', () => {
  const { begin, composer, end, written } = open()
  composer.submit('sleep 20')
  begin('sleep 20')
  vi.advanceTimersByTime(1000)
  composer.takeBack()
  end()
  composer.text.value = '; rm a'
  expect(composer.submit()).toBe(false)
  expect(composer.text.value).toBe('; rm a')
  composer.submit()
  expect(written).toEqual(['\x05\x15sleep 20\r', '\x05\x15; rm a\r'])
})

test('a draft is never sent to a command that another view has started, nor to a new shell', () => {
  const { begin, composer, end, leavePrompt, written } = open()
  composer.submit('true')
  end()
  composer.text.value = 'rm a\nrm b'
  begin()
  vi.advanceTimersByTime(1000)
  end()
  leavePrompt()
  vi.advanceTimersByTime(1000)
  expect(written).toEqual(['\x05\x15true\r'])
  expect(composer.text.value).toBe('rm a\nrm b')
})

test('a line submitted before the previous one has arrived does not become its input', () => {
  const { begin, composer, end, written } = open()
  for (const line of ['cat', 'ls', 'pwd']) {
    composer.text.value = line
    composer.submit()
  }
  expect(written).toEqual(['\x05\x15cat\r'])
  begin()
  end()
  // This command ends before its start was reported.
  end()
  expect(written).toEqual(['cat', 'ls', 'pwd'].map(line => `\x05\x15${line}\r`))
})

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
  // A program has read the last key.
  begin()
  composer.notePassed('q')
  typedAhead.value = null
  end()
  composer.submit()
  // Only the shell knows that, and it may take long to answer.
  vi.advanceTimersByTime(2000)
  expect(written.at(-1)).toBe(TELL_LINE)
  typedAhead.value = { text: '', at: 2, isWhole: true }
  expect(written.at(-1)).toBe('\x05\x15ls\r')
})

test('Enter waits for characters that a busy shell has not reported yet', () => {
  const { composer, typedAhead, written } = open()
  typedAhead.value = { text: 'rm ', at: 1 }
  for (const key of 'rm lo') composer.notePassed(key)
  vi.advanceTimersByTime(1000)
  composer.text.value += 'gs'
  composer.submit()
  composer.submit('')
  typedAhead.value = { text: 'rm l', at: 1 }
  expect(written).toEqual([TELL_LINE])
  typedAhead.value = { text: 'rm lo', at: 2, isWhole: true }
  expect(written.slice(1)).toEqual(['\x05\x15rm logs\r'])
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

test('a line waits for the start of the previous one, also after the shell was asked for its own line', () => {
  const { composer, leavePrompt, startShell, written } = open()
  leavePrompt()
  for (const key of ['g', '\x1b[D', 'n']) composer.notePassed(key)
  startShell()
  composer.submit('cat')
  vi.advanceTimersByTime(1000)
  composer.submit('ls')
  expect(written).toEqual([TELL_LINE, '\x05\x15cat\r'])
})

test('the shell is asked for its line if arrow keys were pressed before the prompt came', () => {
  const { composer, leavePrompt, startShell, typedAhead, written } = open()
  leavePrompt()
  for (const key of ['g', 'o', '\x1b[D', 'n']) composer.notePassed(key)
  startShell()
  composer.text.value = 'e'
  expect(written).toEqual([TELL_LINE])
  typedAhead.value = { text: 'gno', at: 1, isWhole: true }
  expect(composer.text.value).toBe('gnoe')
  vi.advanceTimersByTime(9000)
  expect(written).toHaveLength(1)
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

test('lines typed quickly after an unfinished one continue it', () => {
  const { composer, leavePrompt, unfinished, written } = open()
  composer.submit('for i in 1 2; do')
  leavePrompt()
  composer.text.value = 'echo $i'
  composer.submit()
  composer.text.value = 'do'
  unfinished.value = { text: 'for i in 1 2; do', at: 1 }
  expect(composer.text.value).toBe('for i in 1 2; do\necho $i\ndo')
  expect(written).toHaveLength(1)
  // An unfinished line of another view doesn't change this draft.
  unfinished.value = { text: 'echo "', at: 2 }
  expect(composer.text.value).toBe('for i in 1 2; do\necho $i\ndo')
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
  // A command from the history also starts a shell, and keeps the draft.
  endShell()
  composer.text.value = 'draft'
  expect(composer.submit('make')).toBe(true)
  startShell()
  expect([composer.text.value, written.at(-1)]).toEqual(['draft', '\x05\x15make\r'])
})

test('a command that never arrived returns to the composer, before text typed since', () => {
  const { composer, startShell } = open()
  composer.text.value = 'make'
  composer.submit()
  composer.text.value = 'ls'
  composer.takeBack()
  startShell()
  expect(composer.text.value).toBe('make\nls')
  composer.text.value += 't'
  expect(composer.text.value).toBe('make\nlst')
  // Without other text, new characters begin the next line, but a space continues the returned command.
  for (const [typed, line] of [
    ['ls', 'make\nls'],
    [' -j', 'make -j'],
  ]) {
    composer.submit('make')
    composer.text.value = ''
    composer.takeBack()
    for (const letter of typed!) composer.text.value += letter
    expect(composer.text.value).toBe(line)
    composer.interrupt()
  }
})

test('a command that had started before the backend ended does not return to the composer', () => {
  const { begin, composer } = open()
  composer.submit('deploy')
  begin('deploy')
  composer.text.value = 'ls'
  composer.takeBack()
  expect(composer.text.value).toBe('ls')
})

test('a returned command is removed when its block shows that it had started', () => {
  const { blocks, composer } = open()
  const held = (id: string, command: string) => ({ id, command }) as HeldTerminalBlock
  blocks.value = [held('1', 'deploy')]
  for (const [since, left] of [
    ['', ''],
    ['ls', 'ls'],
  ]) {
    composer.submit('deploy')
    composer.takeKeys(since!)
    composer.takeBack()
    // The earlier block with this command doesn't count.
    blocks.value = [...blocks.value]
    expect(composer.text.value).toBe(['deploy', since].filter(Boolean).join('\n'))
    blocks.value = [...blocks.value, held(`after ${since}`, 'deploy')]
    expect(composer.text.value).toBe(left)
    composer.interrupt()
    blocks.value = [...blocks.value, held(`other ${since}`, 'ls')]
  }
})

test('text typed while another shell replaces the current one follows the draft', () => {
  const { composer, leavePrompt, startShell, typedAhead } = open()
  composer.text.value = 'gi'
  leavePrompt()
  startShell()
  composer.text.value += 'status'
  for (const text of ['t', 't ']) typedAhead.value = { text, at: 1 }
  expect(composer.text.value).toBe('git status')
})

test('text typed before a waiting line starts follows the characters that the shell already has', () => {
  const { composer, end, leavePrompt, typedAhead } = open()
  for (const keys of ['sleep 1', '\r', 'ech']) composer.notePassed(keys)
  composer.text.value = 'o hi'
  leavePrompt()
  typedAhead.value = { text: 'ech', at: 1 }
  end()
  expect(composer.text.value).toBe('echo hi')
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

test('text typed while the first shell starts follows the stored draft', () => {
  const { composer, sawMarks, startShell, typedAhead } = open(false)
  composer.text.value = 'echo'
  for (const text of [' a', ' a b']) typedAhead.value = { text, at: 1 }
  sawMarks.value = true
  startShell()
  expect(composer.text.value).toBe('echo a b')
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
  for (const text of ['e', 'echo']) typedAhead.value = { text, at: 1 }
  sawMarks.value = true
  startShell()
  composer.text.value += ' hi'
  expect(composer.text.value).toBe('echo hi')
  expect(await composer.history.previous('')).toBe('rm -r d')
  // A draft that was changed in this window isn't replaced.
  const again = open(true, 'late').composer
  again.text.value += '!'
  expect(again.text.value).toBe('echo hi!')

  // The shell has already run the first command, and the next one is typed at once.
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
