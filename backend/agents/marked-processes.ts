import { type Process, readArguments, readProcess as readPlain } from '@system/processes.ts'
import { listRun as listPlain, type RunMark } from '@system/runs.ts'

export interface MarkedProcess extends Process {
  command: string
  /** Shell code that the process was told to run. Programs that put a command in a sandbox are given it, too. */
  script?: string
}
/** Returns the command that an agent was told to run. Claude Code runs it within a script that prepares the shell. */
export function withoutScript(command: string): string {
  const [, told] = / eval '(.*)' < \/dev\/null && pwd /s.exec(command) ?? []
  return told?.replaceAll(`'"'"'`, "'") ?? command
}
/** Finds the code in the arguments of a shell, or of a program that is to start one. */
const SHELL_CODE = /(?:^|[\0/])(?:ba|da|fi|k|z)?sh\0(?:-[^\0]*\0)*?-l?c\0([^\0]+)/
function withCommand(found: Process): MarkedProcess {
  const line = readArguments(found.pid)
  const [, script] = SHELL_CODE.exec(line) ?? []
  return {
    ...found,
    command: withoutScript(line.split('\0').filter(Boolean).join(' ')),
    script: script && withoutScript(script),
  }
}
/** Reads a process with its command. Null if it has ended. */
export function readProcess(pid: number): MarkedProcess | null {
  const found = readPlain(pid)
  return found && withCommand(found)
}
/** Lists the processes of an agent that end with it. */
export const listRun = async (mark: RunMark): Promise<MarkedProcess[]> =>
  (await listPlain(mark)).map(withCommand)
