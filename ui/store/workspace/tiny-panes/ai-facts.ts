/*
 * Turns the summary of an AI thread into the facts of a small preview. A thread with activity,
 * errors, requests or work under way gets a live preview, for which stripOf and chipOf each pick
 * one state by their own ranking. Any other thread gets a preview in the style of the history,
 * with its first prompt and number of turns, or a note that it has no messages.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import { plainFailure } from '@shared/errors.ts'
import { agentDisplayName } from '@shared/agent-ids.ts'
import { type AiThreadSummary, threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { formatRelativeTime } from '@/model/app/texts/relative-time.ts'
import { markdownToLine } from '@/model/app/texts/safe-markdown.ts'
import { tailAtWord, type TinyPaneFacts } from '@/model/workspace/panes/tiny-pane.ts'
import type { Velmora } from '../../store-slices.ts'

/**
 * Whether nothing has happened in the thread since the application started. The preview then shows the thread's entry from the
 * history.
 */
function isQuiet({ activity, error, headline, tools, fileChanges, pending, ...work }: AiThreadSummary) {
  // The total counts here and not just the running subagents, so a thread keeps its live preview
  // after its subagents have stopped.
  const isAtWork = work.busy || work.subagents.total || work.background.running
  return !(activity || error || headline || tools.length || fileChanges || pending.length || isAtWork)
}

/**
 * Picks one line by rank: permission, question, plan, then the error. A thread with both a
 * question and an error shows the question here while chipOf says "Error", so neither is lost.
 * Other pending kinds, such as agentCall, give no strip.
 */
function stripOf({ pending, error }: AiThreadSummary): TinyPaneFacts['strip'] {
  const first = (kind: string) => pending.find(item => item.kind === kind)
  const warning = (text: string, icon: string) => ({ text, icon, tone: 'warning' as const })
  const permission = first('permission')
  if (permission) return warning(`Permission · ${permission.title}`, 'i-lucide-lock')
  if (first('question')) return warning('Question', 'i-lucide-message-circle-question-mark')
  if (first('plan')) return warning('Plan approval', 'i-lucide-message-circle-question-mark')
  // plainFailure leaves the readable part: "agent-unavailable:binary-missing:Install it." becomes
  // "Install it."
  return error ? { text: plainFailure(error), tone: 'error', icon: 'i-lucide-triangle-alert' } : undefined
}
/**
 * Ranks errors over waiting and waiting over running. A thread that is streaming while a
 * permission is pending therefore shows "Needs you". An agentCall doesn't count as waiting for the
 * user, and without a match there is no chip.
 */
function chipOf(summary: AiThreadSummary): TinyPaneFacts['chip'] {
  const { activity, error, pending, subagents, background } = summary
  if (error || activity === 'error') return { text: 'Error', tone: 'error' }
  const isAsking = activity === 'needsAttention' || activity === 'planReady' || subagents.needsYou > 0
  if (isAsking || pending.some(({ kind }) => kind !== 'agentCall'))
    return { text: 'Needs you', tone: 'warning' }
  const isRunning = activity === 'streaming' || subagents.running > 0 || background.running > 0
  return isRunning ? { text: 'Running', status: 'running' } : undefined
}

export function buildAiTinyPaneFacts(store: Velmora, binding: AiBinding): TinyPaneFacts {
  const { aiThreadSummaries, availableAgents, registryAgents } = store.state
  const { threadId } = binding
  const nameOf = (provider: string) => agentDisplayName(provider, [...availableAgents, ...registryAgents])
  const summary = threadId ? aiThreadSummaries[threadId] : undefined
  if (summary && !isQuiet(summary)) {
    const { background, backgroundTop, fileChanges, grid, headline, provider, subagents, tools } = summary
    const { needsYou, running, total } = subagents
    // Subagents take precedence over background work: with a total above zero the grid is set and
    // background stays undefined. Without subagents, up to two background entries are shown. The
    // pills are the last four tools.
    return {
      loaded: true,
      ...(total > 0 && {
        grid,
        gridTotal: total,
        accessibleSummary: `${total} subagents: ${running} running, ${needsYou} need you`,
      }),
      background: total === 0 && background.running > 0 ? backgroundTop.slice(0, 2) : undefined,
      strip: stripOf(summary),
      chip: chipOf(summary),
      headline: headline ? markdownToLine(tailAtWord(headline)) : undefined,
      pills: tools.slice(-4).map(({ name, state }) => ({ text: name, state })),
      footer: {
        ...(fileChanges && {
          counts: { additions: fileChanges.totalAdditions, deletions: fileChanges.totalDeletions },
          files: fileChanges.filesChanged,
        }),
        end: nameOf(provider),
      },
    }
  }
  const entry = summary && threadSummaryToHistoryEntry(summary)
  const icon = 'i-lucide-message-square'
  // A missing summary and a thread with zero turns both end here. The agent's name comes from the
  // binding, because there may be no entry to take it from.
  if (!entry || !entry.turnCount)
    return {
      loaded: true,
      rows: [{ text: 'No messages yet', icon }],
      footer: { path: binding.cwd, end: nameOf(binding.provider) },
    }
  const age = formatRelativeTime(entry.updatedAt)
  // An empty age is filtered out before joining, so that two turns without an age read "2 turns"
  // and no separator is left dangling.
  return {
    rows: entry.firstPrompt ? [{ text: entry.firstPrompt, icon, wraps: true }] : [],
    footer: {
      text: [pluralizeCount(entry.turnCount, 'turn'), age].filter(Boolean).join(' · '),
      end: nameOf(entry.provider),
    },
  }
}
