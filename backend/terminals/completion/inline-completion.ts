import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import type { CommandPayload } from '@shared/contract/index.ts'
import type { TerminalCommandHistory, TerminalCommandHistoryQuery } from '@shared/contract/terminal-prompt.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import type { Backend, Service } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { commandPrompt, readSuggestedCommand } from '../command-suggestions.ts'
import { mayBeKept } from '@shared/terminals/kept-commands.ts'

/** Number of letters from which an agent is asked how a command continues. Shorter input could become anything. */
const MIN_LENGTH = 3
const RECENT = 10

type Line = CommandPayload<'notify_terminal_input'> & { requestId: number }
interface InlineCompletionSources {
  work: Pick<AgentWork, 'ask'>
  history: (wanted: TerminalCommandHistoryQuery) => TerminalCommandHistory
  folderOf: (sessionId: string | null) => Promise<string | null>
}

/** Returns the rest of the line if the agent's answer begins with the input. Removes invisible characters. */
export function readRestOfLine(input: string, answer: string): string {
  const line = readSuggestedCommand(answer).split('\n')[0]!.replaceAll(/\p{C}/gu, '')
  return line.startsWith(input) ? line.slice(input.length).trimEnd() : ''
}

export function createInlineCompletion(
  backend: Backend,
  { folderOf, history, work }: InlineCompletionSources,
): Service {
  let requests = 0
  /** The latest input of each terminal. An agent gets one request at a time for each terminal, and not one for each letter. */
  const wanted = new Map<string, Line>()
  const asking = new Set<string>()

  const tell = ({ cursor, input, requestId, sessionId }: Line, status: string, text?: string) =>
    backend.emit('terminal:ai-completion', {
      sessionId,
      requestId,
      input,
      cursor,
      status,
      ...(text !== undefined && { text }),
    })
  async function complete({ input, projectId, runtimeKey, sessionId }: Line): Promise<string> {
    const { aiCompletionModel, aiCompletionProvider } = readSettings(backend.database.documents)
    const folder = await folderOf(sessionId)
    const cwd = folder && existsSync(folder) ? folder : homedir()
    // Commands of other projects may belong to somebody for whom this project's agent doesn't work.
    const query = { runtimeKey, projectId, includeGlobal: false, limitPerTier: RECENT }
    const { projectEntries, runtimeEntries } = history(query)
    const commands = (projectId ? projectEntries : runtimeEntries).map(({ command }) => command)
    const recentOutput = commands.filter(mayBeKept).join('\n')
    const prompt = commandPrompt({
      context: { cwd, projectRoot: null, currentInput: input, recentOutput },
      history: [],
      userPrompt: 'the line at the cursor, written to its end exactly as it begins',
    })
    const question = { agentId: aiCompletionProvider!, model: aiCompletionModel ?? null, cwd, prompt }
    return readRestOfLine(input, await work.ask({ ...question, effort: 'off', maxTurns: 1 }))
  }
  async function follow(sessionId: string): Promise<void> {
    if (asking.has(sessionId)) return
    asking.add(sessionId)
    for (let line = wanted.get(sessionId); line; line = wanted.get(sessionId)) {
      const text = await complete(line).catch((error: unknown) => {
        console.warn('[terminal-completion]', error)
        return ''
      })
      // The person has typed on since the agent was asked, so its answer no longer fits.
      if (wanted.get(sessionId) !== line) continue
      wanted.delete(sessionId)
      tell(line, text ? 'done' : 'cleared', text)
    }
    asking.delete(sessionId)
  }
  return {
    handlers: {
      notify_terminal_input(notice) {
        const { acceptingInput, cursor, input, sessionId } = notice
        const line = { ...notice, requestId: ++requests }
        const isOn = !!readSettings(backend.database.documents).aiCompletionProvider
        const isBegun = acceptingInput && cursor === input.length && input.trim().length >= MIN_LENGTH
        if (!isOn || !isBegun || !mayBeKept(input)) {
          wanted.delete(sessionId)
          tell(line, 'cleared')
          return null
        }
        wanted.set(sessionId, line)
        tell(line, 'loading')
        void follow(sessionId)
        return null
      },
      dispose_terminal_completion({ sessionId }) {
        wanted.delete(sessionId)
        return null
      },
    },
  }
}
