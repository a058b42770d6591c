import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { resolveAiThreadEntry } from '@/model/ai/thread-entries.ts'
import type { Velmora } from '../store-slices.ts'
import type { OpenedPane } from '../workspace/open-pane.ts'

/** The pane that shows a thread, or a new one; beside what the person looks at, if they ask for that. */
export async function openThreadPane(
  store: Pick<Velmora, 'state' | 'openPane'>,
  threadId: string,
  place: 'own' | 'beside' = 'own',
): Promise<OpenedPane | null> {
  const entry = resolveAiThreadEntry(store.state, threadId)
  if (!entry) throw new Error('This thread is not known any more.')
  const { cwd, label, projectRootPath, provider } = entry
  return store.openPane({
    binding: createAiBinding(provider, cwd, label, threadId, { projectRootPath }),
    callerThreadId: threadId,
    placement: place === 'own' ? { mode: 'dedicated' } : { mode: 'activeTab', fallbackZone: 'right' },
    reuse: { anyOpenPane: true },
  })
}

/** Opens a thread in the surface that names it, where that can show it; otherwise in a pane. */
export async function openThreadInSurface(
  store: Pick<Velmora, 'state' | 'openPane'>,
  threadId: string,
  _surface: string,
): Promise<'rail' | 'pane'> {
  await openThreadPane(store, threadId)
  return 'pane'
}
