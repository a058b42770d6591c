/*
 * Checks the tokenizer by writing each token as its kind and the slice of the line that it covers,
 * so wrong offsets fail as well as wrong kinds. Words without a kind, such as `commit`, don't
 * appear in the expected text.
 */
import { expect, test } from 'vitest'
import { tokenizeShellLine } from './shell-tokens.ts'

test.each([
  ['git commit -m "#1 && done" # note', 'command:git flag:-m string:"#1 && done" comment:# note'],
  ['make 2> log -j | tee a#b', 'command:make operator:2> flag:-j operator:| command:tee'],
  [
    'for f in -a b; do cat $f; done',
    'keyword:for keyword:in flag:-a operator:; keyword:do command:cat variable:$f operator:; keyword:done',
  ],
  ['A=1 run\nnext', 'variable:A=1 command:run command:next'],
  ['echo "open && x', 'command:echo string:"open && x'],
  ["a'b c'd\\ e -f", "command:a'b c'd\\ e flag:-f"],
])('%s', (line, expected) => {
  const tokens = tokenizeShellLine(line).map(({ from, to, kind }) => `${kind}:${line.slice(from, to)}`)
  expect(tokens.join(' ')).toBe(expected)
})
