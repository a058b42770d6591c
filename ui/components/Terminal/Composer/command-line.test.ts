import { expect, test } from 'vitest'
import {
  BACKSPACE,
  type CommandLine,
  type CommandLineEvent,
  EMPTY_COMMAND_LINE,
  step,
} from './command-line.ts'

type Change = CommandLineEvent | ((line: CommandLine) => CommandLine)
const types = (text: string) => (line: CommandLine) =>
  step(line, { type: 'edited', draft: line.draft + text })
const enter = (line: CommandLine) => step(line, { type: 'submitted', text: line.draft })
const runs = (text: string): Change => ({ type: 'submitted', text })
/** Sends keys to the terminal one by one. An arrow stands for any key without a character. */
const passes = (keys: string) => (line: CommandLine) =>
  [...keys].reduce((now, key) => step(now, { type: 'passed', text: key === '←' ? '' : key }), line)
const reports = (text: string): Change => ({ type: 'reported', text, isWhole: false })
const answers = (text: string): Change => ({ type: 'reported', text, isWhole: true })
const unfinished = (text: string): Change => ({ type: 'unfinished', text })
const interrupted: Change = { type: 'interrupted' }
const lost: Change = { type: 'lost' }

const prompt = (atPrompt: boolean) => (line: CommandLine) => step({ ...line, atPrompt }, { type: 'prompt' })
const leaves = prompt(false)
const waits = prompt(true)
const lists = (blocks: CommandLine['blocks']) => (line: CommandLine) =>
  step({ ...line, blocks }, { type: 'blocks' })
const begins = (command: string) => (line: CommandLine) =>
  leaves(lists([...line.blocks, { id: `${line.blocks.length}`, command, status: 'running' }])(line))
const ends = (line: CommandLine) =>
  waits(lists(line.blocks.map(block => ({ ...block, status: 'done' })))(line))

/** Applies the changes. `sent` lists what the shell gets: lines, and "?" when it is asked for the line at its prompt. */
function follow(changes: readonly Change[]): { draft: string; sent: string[] } {
  const sent: string[] = []
  let line: CommandLine = { ...EMPTY_COMMAND_LINE, atPrompt: true }
  for (const change of changes) {
    const before = line
    line = typeof change === 'function' ? change(line) : step(line, change)
    if (line.phase === 'sent' && line.sent !== before.sent) sent.push(line.sent!.text)
    if (line.phase === 'asked' && before.phase !== 'asked') sent.push('?')
  }
  return { draft: line.draft, sent }
}

interface Case {
  changes: Change[]
  sent: string[]
  draft?: string
}
const cases: Record<string, Case> = {
  'text typed before, during and after a command makes one line in the right order': {
    changes: [runs('true'), types('ec'), begins('true'), passes('h'), ends, types('o'), reports('h'), enter],
    sent: ['true', 'echo'],
  },
  'Enter runs text that a program has not read, before the shell has reported it': {
    changes: [runs('vi'), begins('vi'), passes('ls'), ends, enter, answers('ls')],
    sent: ['vi', '?', 'ls'],
  },
  'Enter waits for the last characters, and text typed since begins the next line': {
    changes: [
      runs('sleep 1'),
      begins('sleep 1'),
      passes('rm logs'),
      passes(BACKSPACE),
      reports('rm lo'),
      ends,
      types('61'),
      enter,
      types('ls'),
      reports('rm log'),
    ],
    sent: ['sleep 1', '?', 'rm log61'],
    draft: 'ls',
  },
  'a second Enter changes nothing while the shell reports its line': {
    changes: [
      reports('rm '),
      passes('rm lo'),
      types('gs'),
      enter,
      enter,
      reports('rm l'),
      answers('rm lo'),
      begins('rm logs'),
      ends,
    ],
    sent: ['?', 'rm logs'],
  },
  'a line runs unchanged if a program has read the keys': {
    changes: [types('ls'), begins('less'), passes('q'), ends, enter, answers('')],
    sent: ['?', 'ls'],
  },
  'a line runs although the shell does not report its own': {
    changes: [types('ls'), begins('less'), passes('q'), ends, enter, { type: 'unanswered' }],
    sent: ['?', 'ls'],
  },
  'the shell is asked for its line if arrow keys were pressed before the prompt came': {
    changes: [leaves, passes('go←n'), waits, types('e'), answers('gno')],
    sent: ['?'],
    draft: 'gnoe',
  },
  'a change of folder keeps the draft, and keys that the shell has not reported': {
    changes: [
      types('make '),
      begins('sleep 1'),
      passes('all'),
      ends,
      runs('cd /far'),
      answers('all'),
      runs('ls'),
    ],
    sent: ['?', 'cd /far'],
    draft: 'make all',
  },
  'lines that wait for the prompt come back if another command begins first': {
    changes: [leaves, runs('rm -r build'), types('ls'), begins('cd /other'), ends],
    sent: [],
    draft: 'rm -r build\nls',
  },
  'lines submitted before the previous one has started do not become its input': {
    // The second command ends before its start is reported.
    changes: [runs('cat'), runs('ls'), runs('pwd'), begins('cat'), ends, lists([])],
    sent: ['cat', 'ls', 'pwd'],
  },
  'a draft is never sent to a command that another view has started, nor to a new shell': {
    changes: [types('rm a\nrm b'), begins('top'), ends, leaves, waits],
    sent: [],
    draft: 'rm a\nrm b',
  },
  'Ctrl+C clears the draft and the waiting lines': {
    changes: [runs('sleep 9'), runs('ls'), types('rm '), interrupted, begins('sleep 9'), ends],
    sent: ['sleep 9'],
  },
  'Ctrl+C keeps the draft while a program runs': {
    changes: [types('make'), begins('top'), interrupted],
    sent: [],
    draft: 'make',
  },
  'lines typed quickly after an unfinished one continue it': {
    changes: [
      runs('for i in 1 2; do'),
      leaves,
      types('echo $i'),
      enter,
      types('do'),
      unfinished('for i in 1 2; do'),
      // This line was sent by another view of the same terminal, so it must not change the draft.
      unfinished('echo "'),
    ],
    sent: ['for i in 1 2; do'],
    draft: 'for i in 1 2; do\necho $i\ndo',
  },
  'lines begun in the plain terminal move to the draft': {
    changes: [
      passes('for i in 1 2; do'),
      reports('for i in 1 2; do'),
      passes('\necho'),
      { type: 'asked' },
      unfinished('for i in 1 2; do\necho'),
    ],
    sent: ['?'],
    draft: 'for i in 1 2; do\necho',
  },
  'text typed while another shell replaces the current one follows the draft': {
    changes: [types('gi'), leaves, passes('t '), waits, types('status'), reports('t'), reports('t ')],
    sent: [],
    draft: 'git status',
  },
  'text typed in another view follows the draft': {
    changes: [types('echo'), reports(' a'), reports(' a b')],
    sent: [],
    draft: 'echo a b',
  },
  'text typed before a waiting line starts follows the characters that the shell already has': {
    changes: [passes('sleep 1\nech'), types('o hi'), leaves, reports('ech'), waits],
    sent: [],
    draft: 'echo hi',
  },
  'a line that never arrived returns, and new characters begin the next line': {
    changes: [runs('make'), lost, types('l'), types('s')],
    sent: ['make'],
    draft: 'make\nls',
  },
  'a line that never arrived can be continued with a space': {
    changes: [runs('make'), lost, types(' '), types('-j')],
    sent: ['make'],
    draft: 'make -j',
  },
  'a line that never arrived returns before the text typed since': {
    changes: [runs('make'), types('ls'), lost, types('t')],
    sent: ['make'],
    draft: 'make\nlst',
  },
  'a command that had started before the backend ended does not return': {
    changes: [runs('deploy'), begins('deploy'), types('ls'), lost],
    sent: ['deploy'],
    draft: 'ls',
  },
  'the first Enter does not run the rest of a line whose beginning went to a lost program': {
    changes: [runs('sleep 20'), begins('sleep 20'), lost, ends, types('; rm a'), enter],
    sent: ['sleep 20'],
    draft: '; rm a',
  },
  'the second Enter runs that rest': {
    changes: [runs('sleep 20'), begins('sleep 20'), lost, ends, types('; rm a'), enter, enter],
    sent: ['sleep 20', '; rm a'],
  },
}
test.each(Object.entries(cases))('%s', (_, { changes, draft = '', sent }) => {
  expect(follow(changes)).toEqual({ draft, sent })
})

test.each(['', 'ls'])(
  'a returned command is removed when its block shows that it had started, before "%s"',
  since => {
    const before = { id: '1', command: 'deploy', status: 'done' } as const
    const changes = [lists([before]), runs('deploy'), types(since), lost, lists([]), lists([before])]
    // A block that existed before the command was sent doesn't show that the command has started.
    expect(follow(changes).draft).toBe(since ? 'deploy\nls' : 'deploy')
    expect(follow([...changes, lists([before, { ...before, id: '2' }])]).draft).toBe(since)
  },
)
