import { computed, inject, provide } from 'vue'
import { formatAgentModelDetail } from '@/model/agents/agents.ts'
import { type AuthorDescriptor, resolveAuthor } from '@/model/ai/transcript/authors.ts'
import { lastNonPendingItem } from '@/model/ai/transcript/pending-prompts.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { findSessionOfTurns } from '@/store/ai/sessions/session-of-turn.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type TranscriptAuthors, transcriptAuthorsKey } from './transcript-keys.ts'

const isView = (session: PageAiSession | null) => typeof session?.revision === 'number'

export function provideTranscriptAuthors(
  messages: () => readonly UiMessage[],
  surface: () => string | undefined,
): TranscriptAuthors {
  const { state } = useVelmora()
  // All messages belong to one session, so the first and the last are enough to find it.
  const ends = () => [messages()[0]?.id, lastNonPendingItem(messages())?.id]
  const session = computed(() => findSessionOfTurns(state, new Set(ends().filter(id => id !== undefined))))
  const told = computed(() => messages().find(({ metadata }) => metadata.completionStats?.provider))
  const provider = computed(
    () => session.value?.provider || told.value?.metadata.completionStats?.provider || '',
  )
  // Compute these values separately. In a single one, each streamed word would compute all authors again.
  const purpose = computed(() => session.value?.purpose)
  const agent = computed(() => (isView(session.value) ? (session.value?.agent ?? null) : null))
  const view = computed(() => ({ provider: provider.value, purpose: purpose.value, agent: agent.value }))
  const authors: TranscriptAuthors = {
    get session() {
      return session.value
    },
    get view() {
      return view.value
    },
    get surface() {
      return surface()
    },
  }
  provide(transcriptAuthorsKey, authors)
  return authors
}
export function useTranscriptAuthors(): TranscriptAuthors | null {
  return inject(transcriptAuthorsKey, null)
}

/** The model that the agent reports, or else the one that was chosen for the session. */
function runningModel(session: PageAiSession | null | undefined): string | null {
  const option = session?.configOptions.find(({ category }) => category === 'model')
  return typeof option?.currentValue === 'string' ? option.currentValue : (session?.model ?? null)
}
const NOBODY: TranscriptAuthors['view'] = { provider: '', agent: null }

export function useTranscriptAuthor(
  authors: TranscriptAuthors | null = useTranscriptAuthors(),
): (message: Pick<UiMessage, 'role' | 'metadata' | 'parts'>) => AuthorDescriptor {
  const { getProjectForCwd, state } = useVelmora()
  return ({ metadata, role }) => {
    const view = authors?.view ?? NOBODY
    const { completionStats: stats } = metadata
    const provider = stats?.provider || view.provider
    const context = { ...view, provider, role, registry: state.registryAgents, getProjectForCwd }
    const author = resolveAuthor(metadata.author, context, state.availableAgents)
    if (role !== 'assistant') return author
    const isRunning = !stats && provider === view.provider
    const model = isRunning ? runningModel(authors?.session) : stats?.model
    const identity = { provider, model, modelName: stats?.modelName }
    return { ...author, resolvedIdentity: formatAgentModelDetail(identity, state.availableAgents) }
  }
}
