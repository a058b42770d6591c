import { expect, test } from 'vitest'
import { endIn } from './background-tasks.ts'

test.each([
  ['error Command failed with exit code 2.', { state: 'failed', exitCode: 2 }],
  ['restarted after exit code 1\nProcess exited with code 0\n', { state: 'completed', exitCode: 0 }],
  ['npm error Lifecycle script `dev` failed with error:\nnpm error path /shop\n', { state: 'failed' }],
  ['make: *** [Makefile:2: build] Terminated', { state: 'failed' }],
  ['Traceback (most recent call last):\n  File "a.py", line 1\nValueError: no', { state: 'failed' }],
  ['GET /exit 500\nno error so far', { state: 'unknown' }],
  ['', { state: 'unknown' }],
])('a command that ended with "%s" is %o', (output, end) => expect(endIn(output)).toEqual(end))
