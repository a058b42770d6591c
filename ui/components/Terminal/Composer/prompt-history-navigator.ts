import { filterHistoryForPrefix } from '@/model/terminals/composer/command-history.ts'
import { loadCommandHistory } from '@/store/terminals/command-history.ts'

export interface PromptHistoryNavigator {
  /** Returns the next older command that begins with the draft. */
  previous: (text: string) => Promise<string | null>
  /** Returns the next newer command, or the draft after the newest one. */
  next: (text: string) => string | null
  reset: () => void
}
interface Walk {
  draft: string
  commands: readonly string[]
  /** Index of the command that is shown; -1 for the draft. */
  index: number
  shown: string | null
}

function noteFailure(error: unknown): [] {
  console.warn('[terminal-autocomplete] history hydrate failed:', error)
  return []
}

export function createPromptHistoryNavigator(options: {
  runtimeKey: () => string | null
  projectId: () => string | null
  /** Latest commands, newest first. The history may not have them yet, and never gets commands that may contain a secret. */
  justRun?: () => readonly string[]
}): PromptHistoryNavigator {
  let walk: Walk | null = null

  async function begin(draft: string): Promise<Walk> {
    const runtimeKey = options.runtimeKey()
    const place = runtimeKey ? { runtimeKey, projectId: options.projectId() } : null
    const entries = place ? await loadCommandHistory(place).catch(noteFailure) : []
    const own = (options.justRun?.() ?? []).filter(command => /^\S/.test(command))
    const all = [...own.map(command => ({ command })), ...entries]
    return { draft, commands: filterHistoryForPrefix(all, draft), index: -1, shown: null }
  }
  return {
    async previous(text) {
      if (!walk || text !== walk.shown) walk = await begin(text)
      const older = walk.commands[walk.index + 1]
      if (older === undefined) return null
      walk.index++
      return (walk.shown = older)
    },
    next(text) {
      if (!walk || text !== walk.shown) return null
      walk.index--
      const { draft, commands, index } = walk
      if (index >= 0) return (walk.shown = commands[index]!)
      walk = null
      return draft
    },
    reset: () => void (walk = null),
  }
}
