import type { AppLink } from '@shared/app-links.ts'
import { resolveAiThreadEntry } from '@/model/ai/thread-entries.ts'
import type { Velmora } from '../store-slices.ts'

type Openers = Pick<
  Velmora,
  | 'getProjectById'
  | 'openAiThreadFromHistory'
  | 'openAutomationPaneInDedicatedTab'
  | 'openSettingsAt'
  | 'setActiveSpace'
  | 'state'
>

/** Shows what a link names; what is gone by now is left alone. */
export async function openAppLink(store: Openers, link: AppLink): Promise<void> {
  switch (link.kind) {
    case 'settings':
      store.openSettingsAt(link.field)
      return
    case 'project':
      if (store.getProjectById(link.projectId)) store.setActiveSpace(link.projectId)
      return
    case 'automation':
      await store.openAutomationPaneInDedicatedTab(link.automationId)
      return
    case 'thread': {
      const entry = resolveAiThreadEntry(store.state, link.threadId)
      if (entry) await store.openAiThreadFromHistory(entry)
      return
    }
    // Tasks have nothing to be shown in yet.
    case 'task':
  }
}
