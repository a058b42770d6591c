import type {
  TerminalCommandHistory,
  TerminalCommandHistoryQuery,
  TerminalCommandHistoryScope,
} from '@shared/contract/terminal-prompt.ts'
import { mayBeKept } from '@shared/terminals/kept-commands.ts'
import type { Backend, Service } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import type { ShellCommandRun } from '../blocks/shell-command-run.ts'
import { CommandHistory } from './command-history.ts'

const MAX_ENTRIES = 10_000

export interface CommandHistoryService extends Service {
  note: (run: ShellCommandRun) => void
  query: (wanted: TerminalCommandHistoryQuery) => TerminalCommandHistory
}

/**
 * Tells if a line may be kept in the history. Text typed into the terminal may be a password that came too late and reached the
 * shell's prompt. The shell then knows no such command, or takes the text for a variable or a job.
 */
function isMeantAsCommand({ command, exitCode, origin, status }: ShellCommandRun): boolean {
  if (origin !== 'typed' || status === 'running') return origin === 'composer'
  return exitCode !== null && exitCode !== 126 && exitCode !== 127 && !/^(?:\w+=\S*|\S+&)$/.test(command)
}

/** `onCleared` is called when the person has cleared the history, because terminals know their commands, too. */
export function createCommandHistoryService(
  backend: Backend,
  onCleared: (scope: TerminalCommandHistoryScope) => Promise<void> = async () => {},
): CommandHistoryService {
  const history = new CommandHistory(() => backend.database)
  /**
   * The running command of each terminal. A command is stored when it starts and again when it ends, but must be counted once.
   */
  const running = new Map<string, string>()

  function note(run: ShellCommandRun): void {
    if (!isMeantAsCommand(run) || !mayBeKept(run.command)) return
    try {
      const settings = readSettings(backend.database.documents)
      if (settings.terminalCommandHistoryEnabled === false) return
      const { binding, command, cwd, endedAt, exitCode, runtimeKey, startedAt, status } = run
      const projectId = 'projectId' in binding ? binding.projectId || null : null
      const isKnown = running.get(runtimeKey) === command
      if (status === 'running') running.set(runtimeKey, command)
      else running.delete(runtimeKey)
      history.note(
        {
          runtimeKey,
          projectId,
          command: command.trimEnd(),
          cwd: cwd || null,
          uses: isKnown ? 0 : 1,
          lastUsedAtMs: endedAt ?? Date.now(),
          exitCode: status === 'interrupted' ? null : exitCode,
          durationMs: startedAt !== null && endedAt !== null ? endedAt - startedAt : null,
        },
        settings.terminalCommandHistoryMaxEntries ?? MAX_ENTRIES,
      )
      backend.emit('terminal-command-history:changed', { runtimeKey, ...(projectId && { projectId }) })
    } catch (error) {
      // Only logs the error, because a failure in the history must not affect the terminal.
      console.error('[command-history]', error)
    }
  }
  return {
    note,
    query: wanted => history.query(wanted),
    handlers: {
      query_terminal_command_history: ({ args }) => history.query(args),
      async clear_terminal_command_history({ scope }) {
        history.clear(scope)
        await onCleared(scope)
        backend.database.clearLog()
        backend.emit('terminal-command-history:changed', {
          ...(scope.kind === 'runtime' && { runtimeKey: scope.runtimeKey }),
          ...(scope.kind === 'project' && { projectId: scope.projectId }),
        })
        return null
      },
    },
  }
}
