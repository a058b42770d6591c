/*
 * Checks that withoutScript finds the command within a shell's preparing script and undoes its
 * quoting, and leaves other commands as they are.
 */
import { expect, test } from 'vitest'
import { withoutScript } from './marked-processes.ts'

test.each([
  [
    `/bin/bash -c source /tmp/snapshot.sh 2>/dev/null || true && eval 'sleep 6; echo '"'"'built'"'"'' < /dev/null && pwd -P >| /tmp/cwd`,
    "sleep 6; echo 'built'",
  ],
  ['sh -c npm run dev', 'sh -c npm run dev'],
])('the command that an agent was told to run is found in "%s"', (command, told) =>
  expect(withoutScript(command)).toBe(told),
)
