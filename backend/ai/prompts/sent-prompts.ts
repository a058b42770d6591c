import type { AiTurn } from '@shared/ai/session-records.ts'
import { isByPerson } from '@shared/ai/turn-origins.ts'
import type { Backend, Service } from '../../service.ts'
import { turnText } from '../read-view.ts'
import { ThreadStore } from '../thread-store.ts'

const MAX_PROMPTS = 100
/** Automations may have made thousands of threads, without a prompt of the person. */
const MAX_THREADS = 100

/**
 * Leaves out prompts that Orvo wrote in the person's name, such as the reminders of a goal: the thread's history lacks them. For a
 * prompt with pills, the history has another text, but only people write those.
 */
const isRecalled = (history: readonly string[]) => (turn: AiTurn) =>
  turn.role === 'user' && isByPerson(turn) && (!!turn.displaySegments || history.includes(turnText(turn)))

/**
 * Lists the latest prompts that the person has sent in a project, so that the composer can recall them. They are read from the
 * threads themselves: a copy would outlast a thread that was deleted.
 */
export function createSentPrompts(backend: Backend): Service {
  const store = new ThreadStore(() => backend.database)
  return {
    handlers: {
      list_sent_ai_prompts({ root }) {
        const { sql } = backend.database
        const threads = sql
          .prepare(
            `SELECT thread FROM ai_summary WHERE coalesce(body ->> '$.projectRootPath', body ->> '$.cwd') = ?
              AND body ->> '$.turnCount' > 0 ORDER BY body ->> '$.updatedAt' DESC LIMIT ${MAX_THREADS}`,
          )
          .pluck()
          .all(root)
        const isBeingChanged = sql.prepare('SELECT 1 FROM ai_patch WHERE thread = ? LIMIT 1').pluck()
        const read = sql
          .prepare(
            `SELECT body FROM ai_turn WHERE thread = ? AND body ->> '$.role' = 'user' ORDER BY n DESC LIMIT ${MAX_PROMPTS}`,
          )
          .pluck()
        const readHistory = sql
          .prepare(`SELECT fields ->> '$.promptHistory' FROM ai_thread WHERE id = ?`)
          .pluck()
        /** Reads only the prompts if possible, because a whole thread may be large. */
        function listPrompts(thread: string): AiTurn[] {
          const rows = isBeingChanged.get(thread) ? [] : (read.all(thread) as string[])
          if (rows.length) {
            const history = JSON.parse((readHistory.get(thread) as string | null) ?? '[]') as string[]
            return rows.map(body => JSON.parse(body) as AiTurn).filter(isRecalled(history))
          }
          const { promptHistory = [], turns = [] } = store.load(thread)?.view ?? {}
          return turns.filter(isRecalled(promptHistory))
        }
        const sent: AiTurn[] = []
        for (const thread of threads as string[])
          if (sent.length < MAX_PROMPTS) sent.push(...listPrompts(thread))
        return sent
          .toSorted((one, other) => (one.submittedAtMs ?? 0) - (other.submittedAtMs ?? 0))
          .slice(-MAX_PROMPTS)
      },
    },
  }
}
