/*
 * Replays recorded shell sessions and small handmade ones through a tracker, and checks the blocks
 * and the prompt state that result. A handmade mark has offsets within its own piece of output: at
 * 0 it is handled before the text of that piece, at the text's length after it. The order of calls
 * matters. "P" and then a drawn prompt bring the tracker to its waiting state, and `submit` is
 * ignored in any other. "E" reports a line, "C" begins its block, "D" ends it, and "L" tells which
 * text stands at the prompt. Results are read from `list` or from the events.
 */
import { readFileSync } from 'node:fs'
import type { TerminalBlock } from '@shared/contract/terminals.ts'
import { expect, test } from 'vitest'
import { type ShellMark, ShellMarkReader } from '../shell-marks.ts'
import { BlockTracker } from './block-tracker.ts'

/**
 * `events` is replayed in order, and the times in it are ignored. `blocks` lists the expected
 * result in the order in which the blocks first appeared, with "printed", "cleared", "refused" or
 * the block's status as its first item.
 */
interface Recording {
  name: string
  key: string
  events: [at: number, kind: 'out' | 'submit', text: string][]
  blocks: [how: string, command: string][]
}
const recordings = JSON.parse(
  readFileSync(new URL('./recorded-shells.json', import.meta.url), 'utf8'),
) as Recording[]

/**
 * Replays a recording and returns each block that was ever reported, with its text. Blocks that
 * the list has removed since then are included, so a test can also see commands that cleared the
 * terminal.
 */
function play({ key, events }: Recording) {
  let marks: ShellMark[] = []
  const output: Buffer[] = []
  const tracker = new BlockTracker()
  // The reader calls back for each mark during `push`. So the marks of a piece are complete when
  // `push` returns, and `take` can get them together with the bytes.
  const reader = new ShellMarkReader(key, mark => marks.push(mark))
  const seen = new Map<string, TerminalBlock>()
  let revision = 0
  for (const [, kind, text] of events) {
    if (kind === 'submit') tracker.submit(text)
    if (kind !== 'out') continue
    // Latin-1 turns each recorded character into exactly one byte. A UTF-8 character that was
    // divided between two events is therefore whole again when the output is joined below.
    const bytes = reader.push(Buffer.from(text, 'latin1'))
    tracker.take(bytes, marks)
    output.push(bytes)
    // A new array for each piece, because the offsets of marks count from the beginning of the
    // bytes that are passed with them.
    marks = []
    // Asks only for what has changed since the last piece. Setting a known id in the map replaces
    // the block but keeps its place, so the order remains that of first appearance.
    const patch = tracker.list.patchSince(revision, 0)
    for (const block of patch?.upserts ?? []) seen.set(block.id, block)
    // What a shell prints before it asks for the rest of a line is shown only until then.
    for (const id of patch?.removed ?? []) {
      const block = seen.get(id)
      // A removed block that has a command stays in the map in its last reported state, which is
      // "running" if its end and its removal came in one patch.
      if (block?.status === 'running' && !block.command) seen.delete(id)
    }
    revision = patch?.revision ?? revision
  }
  // Offsets in blocks count the bytes that the reader has returned, not the recorded text, so the
  // text of a block has to be cut from these.
  const all = Buffer.concat(output)
  return [...seen.values()].map(block => ({
    ...block,
    text: all.toString('utf8', block.outputStart, block.outputEnd!),
  }))
}

test.each(recordings)('$name: every command has its block', recording => {
  const blocks = play(recording)
  // A ";" ends a field within a mark. If one turned up here, the field behind the folder would
  // have been read as part of it.
  expect(blocks.map(({ cwd }) => cwd).join('')).not.toContain(';')
  const found = blocks.map(({ command, status, exitCode }) => {
    if (!command) return ['printed', '']
    // This command cleared the terminal. Its block is removed in the same patch that reports its end.
    if (status === 'running') return ['cleared', command]
    // A command that ends without an exit code becomes "interrupted", never "failed". So "failed"
    // without a code can only come from `refuse`.
    return [status === 'failed' && exitCode === null ? 'refused' : status, command]
  })
  expect(found).toEqual(recording.blocks)
})

test('only characters typed ahead begin the next command, not arrow keys or reports of the mouse', () => {
  const tracker = new BlockTracker()
  const print = (text: string, letter?: string) => {
    const mark = { letter: letter ?? '', rest: '', start: 0, end: 0 }
    tracker.take(Buffer.from(text), letter ? [mark] : [])
  }
  const typedAhead = () => tracker.list.snapshot(1, 0).shell.typedAhead?.text ?? null
  // The mark only makes the tracker expect a prompt. The drawn prompt in the next call makes it
  // wait, and from then on each key updates `typedAhead`.
  print('', 'P')
  print('\x1b[?2004h$ \x1b]633;B\x07')
  tracker.noteTyping('\x1b[A')
  tracker.noteTyping('\x1b[<0;10;4m')
  expect(typedAhead()).toBeNull()
  tracker.noteTyping('l')
  tracker.noteTyping('\x1b[200~s -a\x1b[201~')
  expect(typedAhead()).toBe('ls -a')
  // Ctrl+U empties the line in the shell, so the text typed ahead has to disappear too.
  tracker.noteTyping('\x15')
  expect(typedAhead()).toBeNull()
  // A terminal sends the line breaks of a paste as "\r". Inside a paste, they must not count as
  // Enter, and they have to come back as "\n". The length checks that a long paste is kept whole.
  const lines = `if true; then\n\techo ${'x'.repeat(2000)}\nfi`
  tracker.noteTyping(`\x1b[200~${lines.replaceAll('\n', '\r')}\x1b[201~`)
  expect(typedAhead()).toBe(lines)
})

test('the shell is asked for characters that were typed before its prompt, and those typed since then follow', () => {
  let asked = 0
  const tracker = new BlockTracker({ askLine: () => asked++ })
  const mark = (letter: string, rest = '') =>
    tracker.take(Buffer.from(''), [{ letter, rest, start: 0, end: 0 }])
  const prompt = () => tracker.take(Buffer.from('\x1b[?2004h$ \x1b]633;B\x07'), [])
  // The "y" stands for an answer to the previous program. The tracker can't know who has read it,
  // so it asks at the prompt instead of showing "yec".
  for (const key of 'yec') tracker.noteTyping(key)
  mark('P')
  prompt()
  for (const key of 'hö') tracker.noteTyping(key)
  // Until the answer comes, `noteTypedAhead` does nothing, so no wrong text is shown in the
  // meantime. The answer "ec" and the later keys "hö" then make "echö".
  expect([asked, tracker.list.snapshot(1, 0).shell.typedAhead]).toEqual([1, undefined])
  // The last program has read the first key.
  mark('L', 'ec')
  expect(tracker.list.snapshot(1, 0).shell.typedAhead?.text).toBe('echö')
  // The shell runs a complete line at once, and the next program would read the question.
  tracker.noteTyping('\r')
  for (const letter of ['E', 'C']) mark(letter)
  // This line is complete before the prompt appears, unlike "yec" above. So the count of questions
  // stays at 1.
  tracker.noteTyping('ls\r')
  mark('D', '0')
  mark('P')
  prompt()
  expect(asked).toBe(1)
})

test.each([
  [' echo é\r', ' echo é'],
  ['\x1b[A\r', 'ls'],
])(
  'a command that the history did not keep is known by its typed keys, if these are complete: %j',
  (keys, name) => {
    const tracker = new BlockTracker()
    const mark = (letter: string, rest = '') =>
      tracker.take(Buffer.from(''), [{ letter, rest, start: 0, end: 0 }])
    mark('P')
    tracker.take(Buffer.from('$ \x1b]633;B\x07'), [])
    tracker.noteTyping(keys)
    // With "e", the typed line takes precedence over the reported one. After the arrow key, the
    // keys don't tell what the line was, so the reported "ls" is used.
    mark('e', 'ls')
    mark('C')
    expect(tracker.list.running?.command).toBe(name)
  },
)

test.each(['ls', 'echo ä'])(
  'a line counts as typed if it directly follows the keys that end a program: %s',
  line => {
    const begun: string[] = []
    const tracker = new BlockTracker({ begun: ({ command }, origin) => begun.push(`${origin}: ${command}`) })
    const mark = (letter: string, rest = '') =>
      tracker.take(Buffer.from(''), [{ letter, rest, start: 0, end: 0 }])
    for (const letter of ['P', 'C']) mark(letter)
    // ":wq" and Enter go to the running program, the next two items are the line for the shell,
    // and "pw" already belongs to the line after it. The command has to be found between the two.
    for (const key of [':wq\r', line, '\r', 'pw']) tracker.noteTyping(key)
    mark('D', '0')
    mark('P')
    mark('E', line)
    mark('C')
    // The first entry comes from the "C" above, which began a block without a command. Only the
    // last one is about the line.
    expect(begun.at(-1)).toBe(`typed: ${line}`)
  },
)

test('the echo of keys that are pressed before the shell is ready does not count as output', () => {
  const tracker = new BlockTracker()
  for (const key of ['\x1b', '\x1b[A', 'l']) tracker.noteTyping(key)
  // The terminal shows an escape character as "^[", so the three keys appear as "^[", "^[[A" and
  // "l". Without them, only the greeting's line is left.
  tracker.take(Buffer.from('Welcome\r\n^[^[[Al'), [])
  tracker.take(Buffer.from(''), [{ letter: 'P', rest: '', start: 0, end: 0 }])
  expect(tracker.list.snapshot(1, 0).blocks).toMatchObject([{ lineCount: 1 }])
})

test('an unfinished command of several lines is returned as a whole, without lines that the shell refused', () => {
  const takenBack: string[] = []
  const tracker = new BlockTracker({ unfinished: text => takenBack.push(text) })
  const mark = (letter: string, rest = '') =>
    tracker.take(Buffer.from(''), [{ letter, rest, start: 0, end: 0 }])
  const prompt = () => {
    mark('P')
    tracker.take(Buffer.from('\x1b[?2004h$ \x1b]633;B\x07'), [])
  }
  prompt()
  tracker.noteTyping('done\r')
  // This "P" comes while the tracker still waits, so no command has run in between. The refused
  // "done" must not be joined with the "ls" that follows.
  prompt()
  tracker.noteTyping('ls')
  mark('L', 'ls')
  expect([takenBack, tracker.list.snapshot(1, 0).shell.typedAhead?.text]).toEqual([[], 'ls'])
  // Ctrl+C drops "ls", so it must not become the first line of the loop below.
  tracker.noteTyping('\x03')
  prompt()
  for (const keys of ['for i in 1 2; do', '\r', 'echo $i']) tracker.noteTyping(keys)
  // The shell reports only the last line of its input. The earlier line comes from the typed keys,
  // and both go back joined by a line break.
  mark('L', 'echo $i')
  expect(takenBack).toEqual(['for i in 1 2; do\necho $i'])
})

test.each([
  { line: 'for i in 1; do\necho $i\ndone', reported: 'for i in 1; do echo $i; done', command: null },
  { line: ' secret\n', reported: 'secret', command: null },
  { line: 'sudo !!', reported: 'sudo make', command: 'sudo make' },
])('$line: a command has the same text at its start and end', ({ line, reported, command }) => {
  const told: string[] = []
  const tell = (block: TerminalBlock) => void told.push(block.command)
  const tracker = new BlockTracker({ begun: tell, ended: tell })
  const mark = (letter: string, rest = '') =>
    tracker.take(Buffer.from(''), [{ letter, rest, start: 0, end: 0 }])
  mark('P')
  tracker.take(Buffer.from('$ \x1b]633;B\x07'), [])
  tracker.submit(line)
  // A ";" would end the field in the mark, so it is sent escaped. `isSameCommand` ignores spaces,
  // line breaks and ";": both forms of the loop become "foriin1doecho$idone", so the submitted
  // text is kept. "sudo !!" and "sudo make" differ, so the reported text is used.
  mark('E', reported.replaceAll(';', '\\x3b'))
  mark('C')
  mark('D', '0')
  expect(told).toEqual([command ?? line, command ?? line])
})

test('a line is cancelled only while the shell waits for more of it, however long its command takes to start', () => {
  const takenBack: string[] = []
  const tracker = new BlockTracker({ unfinished: text => takenBack.push(text) })
  const print = (text: string, letter: string) =>
    tracker.take(Buffer.from(text), [{ letter, rest: '', start: 0, end: 0 }])
  for (const line of ['make', 'echo "']) {
    print('\x1b[?2004h$ \x1b]633;B\x07', 'P')
    tracker.submit(line)
    expect(tracker.hasAnswered).toBe(false)
    // The "E" for "make" sets `isAccepted`, which makes `cancelUnfinished` return early. The empty
    // letter stands for a mark without a meaning, so only the printed text counts as an answer.
    // The next `submit` resets `isAccepted`.
    print(`${line}\r\n`, line === 'make' ? 'E' : '')
    expect(tracker.hasAnswered).toBe(true)
    tracker.cancelUnfinished(line)
  }
  expect(takenBack).toEqual(['echo "'])
})

test('after an unfinished line, fish is at its prompt again once it has reported that the line is empty', () => {
  const tracker = new BlockTracker()
  const print = (text: string, letter: string, rest = '') =>
    tracker.take(Buffer.from(text), [{ letter, rest, start: 0, end: 0 }])
  print('\x1b]633;A\x07> \x1b]633;B\x07\x1b[?2004h', 'P', 'OrvoShell=fish;OrvoCwd=/')
  tracker.submit('echo "')
  // In another shell, turning off the mode for pastes would mean that the line was taken. fish
  // does this around key bindings too, so the tracker must stay in its submitted state.
  print('\x1b[?2004l\x1b[?2004hecho "\r\n', '')
  tracker.cancelUnfinished()
  expect(tracker.list.snapshot(1, 0).shell).toMatchObject({ atPrompt: false, unfinished: { text: 'echo "' } })
  // This output contains no start of a prompt, which would also end the cancelled state. So the
  // "L" alone has to bring the tracker back to waiting.
  print('\x1b[A\x1b[J', 'L')
  expect(tracker.list.snapshot(1, 0).shell.atPrompt).toBe(true)
})

test('a line that bash refuses gets a block with the error, and is not cancelled', () => {
  // The text is always a string, so this expectation fails as soon as the event is called at all.
  const tracker = new BlockTracker({ unfinished: text => expect(text).toBeNull() })
  const print = (text: string, ...letters: string[]) => {
    const marks = letters.map(letter => ({ letter, rest: '', start: 0, end: 0 }))
    tracker.take(Buffer.from(text), marks)
  }
  const prompt = '\x1b[?2004h\x1b]633;A\x07$ \x1b]633;B\x07'
  print(prompt, 'P')
  tracker.submit('echo "Fix it!now"')
  print('echo "Fix it!now"\r\n\x1b[?2004l\r')
  // The message ends with a line break, and the text after it contains the start of a full prompt.
  // Both are needed to tell a refusal from a request for more of the line.
  print(`bash: !now: event not found\r\n${prompt}`)
  const { blocks, shell } = tracker.list.snapshot(1, 0)
  expect(blocks).toMatchObject([{ command: 'echo "Fix it!now"', status: 'failed', lineCount: 1 }])
  expect(shell.atPrompt).toBe(true)
})

test('a line that bash prints again with its "!$" replaced, and then wants more of, is not refused', () => {
  const takenBack: string[] = []
  const tracker = new BlockTracker({ unfinished: text => takenBack.push(text) })
  const print = (text: string, ...letters: string[]) => {
    const marks = letters.map(letter => ({ letter, rest: '', start: 0, end: 0 }))
    tracker.take(Buffer.from(text), marks)
  }
  print('\x1b[?2004h\x1b]633;A\x07$ \x1b]633;B\x07', 'P')
  tracker.submit('echo !$ \\')
  print('echo !$ \\\r\n\x1b[?2004l\r')
  // The pieces come separately because the first two leave it open what the line is. Until "> "
  // arrives, the expanded line is shown in a running block, and cancelling has to remove that
  // block again.
  for (const part of ['echo one \\\r\n', '\x1b[?2004h', '> ']) print(part)
  expect([takenBack, tracker.list.snapshot(1, 0).blocks]).toEqual([['echo !$ \\'], []])
})

test('lines that a full-screen program drew do not count', () => {
  const tracker = new BlockTracker()
  const print = (text: string, letter = '') =>
    tracker.take(Buffer.from(text), letter ? [{ letter, rest: '', start: 0, end: 0 }] : [])
  // The switch to the full screen and the way back come in different pieces, so the state has to
  // last between them. Only "vim notes" and "saved" count, which makes 2 lines; "1", "2" and "3"
  // are left out.
  print('vim notes\r\n\x1b[?1049h1\r\n2\r\n', 'C')
  print('3\r\n\x1b[?1049lsaved\r\n')
  print('', 'D')
  expect(tracker.list.snapshot(1, 0).blocks[0]!.lineCount).toBe(2)
})

test('the sign that zsh overwrites before its first prompt makes no block, whatever hooks print behind it', () => {
  const tracker = new BlockTracker()
  // The escape sequences take 21 of the 100 characters. So "%" and 78 spaces fill 79 columns, and
  // the cursor stays on the line in a terminal of 80. The return and the space behind it then
  // overwrite the sign.
  const sign = '\x1b[1m\x1b[7m%\x1b[27m\x1b[1m\x1b[0m'.padEnd(100)
  const text = `${sign}\r \r\x1b]0;~/shop\x07\r\n`
  const { length } = text
  tracker.take(Buffer.from(text), [{ letter: 'P', rest: '', start: length, end: length }])
  expect(tracker.list.snapshot(1, 0).blocks).toEqual([])
})

test('a repeated greeting and a redrawn prompt make no blocks', () => {
  const play = (tracker: BlockTracker) => {
    const print = (text: string, letter?: string) =>
      tracker.take(
        Buffer.from(text),
        letter ? [{ letter, rest: '', start: text.length, end: text.length }] : [],
      )
    print('Welcome\r\n', 'P')
    print('\x1b[?2004h')
    print('[I] \x1b]633;A\x07~/shop\r\n> \x1b]633;B\x07')
    // When bash has drawn its prompt once, it redraws only the last line of it.
    print('\r\x1b[K\r> \x1b]633;B\x07')
    return tracker.list.snapshot(1, 0).blocks.length
  }
  const first = new BlockTracker()
  expect(play(first)).toBe(1)
  const next = new BlockTracker()
  // Both offsets are equal, so the blocks are moved by 0. The restored greeting is compared with
  // the new one, and the single block counted below is the restored one.
  next.restore(first.store(), first.store().endOffset)
  expect(play(next)).toBe(1)
})

test('the echo of keys pressed while a shell starts is not output, and a complete line does not stay at the prompt', () => {
  const tracker = new BlockTracker()
  const print = (text: string, ...letters: string[]) => {
    const marks = letters.map(letter => ({ letter, rest: '', start: text.length, end: text.length }))
    tracker.take(Buffer.from(text), marks)
  }
  const read = () => tracker.list.snapshot(1, 0)
  print('Welcome\r\n')
  for (const key of 'exh\x7f\x7fcho one\rech') tracker.noteTyping(key)
  // The terminal shows each erased character as "\b \b", so the echo differs from the keys. The
  // block has to end after "Welcome" and its line break, which is 9 bytes.
  print('exh\b \b\b \bcho one\r\nech', 'P')
  expect(read().blocks).toMatchObject([{ outputStart: 0, outputEnd: 9 }])
  print('\x1b[?2004h$ \x1b]633;B\x07echo one\r\n\x1b[?2004l\r')
  expect(read().shell.typedAhead).toBeUndefined()
  print('', 'E', 'C')
  print('one\r\n', 'D', 'P')
  // "ech" was typed behind the complete line, so it has to outlast the run of "echo one" and
  // appear at this next prompt.
  print('\x1b[?2004h$ \x1b]633;B\x07ech')
  tracker.take(Buffer.from(''), [{ letter: 'L', rest: 'ech', start: 0, end: 0 }])
  expect(read().shell.typedAhead?.text).toBe('ech')
})

test('nothing that is printed at a waiting prompt makes a block', () => {
  const tracker = new BlockTracker()
  const mark = { letter: 'P', rest: '', start: 0, end: 0 }
  for (const key of 'echo') tracker.noteTyping(key)
  tracker.take(Buffer.from('\x1b[?2004h$ \x1b]633;B\x07'), [mark])
  for (const text of ['ec', 'ho', '\r\nNews\r\n']) tracker.take(Buffer.from(text), [])
  expect(tracker.list.snapshot(1, 0).blocks).toEqual([])
})

test.each([
  ['while hooks run before the prompt', ['ls\r\n\r\n', ''] as const],
  ['while the prompt is drawn', ['', 'ls\r\n'] as const],
])('a line that is typed %s makes a single block', (_, [inHooks, inPrompt]) => {
  const tracker = new BlockTracker()
  const print = (text: string, ...letters: string[]) => {
    const marks = letters.map(letter => ({ letter, rest: '', start: text.length, end: text.length }))
    tracker.take(Buffer.from(text), marks)
  }
  print('', 'E', 'C')
  print('one\r\n', 'D')
  tracker.noteTyping('ls\r')
  print(inHooks, 'P')
  print(`${inPrompt}\x1b[?2004h$ \x1b]633;B\x07ls\r\n\x1b[?2004l\r`, 'E', 'C')
  // One block for the first command and one for "ls". The echo of "ls" must not add a third, on
  // either side of the "P" mark.
  expect(tracker.list.snapshot(1, 0).blocks).toHaveLength(2)
})

test.each([
  ['text that is now at the prompt', 'cat', 'set\r\ncat', 'cat', 5],
  ['text that is continued at the prompt', 'c|at', 'set\r\nc', 'cat', 5],
  ['a line that the shell runs next', 'cat a\r', 'set\r\ncat a\r\n', 'cat a\r\n', 5],
  ['a line that fish 4 runs next', 'cat a\r', 'set\r\ncat a\r\n\x1b]133;D;0\x07', 'cat a\r\n', 5],
  ['an answer that the command has read', 'y', 'Sure? y', '', 7],
])(
  'text typed while a command runs is part of its output only if the command has read it: %s',
  (_, keys, printed, shown, end) => {
    const tracker = new BlockTracker()
    const print = (text: string, ...marks: [string, string?][]) => {
      const at = { start: text.length, end: text.length }
      tracker.take(
        Buffer.from(text),
        marks.map(([letter, rest = '']) => ({ letter, rest, ...at })),
      )
    }
    print('', ['P'])
    print('\x1b[?2004h$ \x1b]633;B\x07')
    tracker.submit('npm pkg set')
    print('\x1b[?2004l\r', ['E', 'npm pkg set'], ['C'])
    const { outputStart } = tracker.list.running!
    // Keys before "|" are typed while the command runs, those after it once it has ended. For
    // "c|at", the output ends in "c" only, so `cutUnread` shortens "cat" until it matches and cuts
    // 1 byte.
    const [before, after = ''] = keys.split('|')
    tracker.noteTyping(before!)
    print(printed, ['D', '0'])
    tracker.noteTyping(after)
    print(after, ['P'])
    print(`\x1b[?2004h$ \x1b]633;B\x07${shown}`)
    // If the shell runs the line at once, no "L" comes, and the keys are cut from the old block
    // when the new one begins. Otherwise, the reported text decides: it is empty after "y", so
    // nothing is cut.
    if (shown.endsWith('\n')) print('\x1b[?2004l\r', ['E', shown.trim()], ['C'])
    else print('', ['L', shown])
    const [block] = tracker.list.snapshot(1, 0).blocks
    // "set" and its line break are 5 bytes, and "Sure? y" is 7. The line count has to shrink along
    // with the output: "cat" first counted as a second, open line.
    expect(block).toMatchObject({ outputEnd: outputStart + end, lineCount: 1 })
  },
)
