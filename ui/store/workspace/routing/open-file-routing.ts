import type { FileLinkTarget, OpenIntent, RoutingCandidate } from '@/model/workspace/panes/open-intents.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { openFileInEditor } from '../../app/open-local.ts'
import { useVelmora } from '../../useVelmora.ts'
import { useOpenHandlerRegistry } from './open-handler-registry.ts'
import { createRoutingEnvironment } from './routing-environment.ts'

export interface OpenFileTargets {
  intent: Extract<OpenIntent, { kind: 'openFile' }>
  candidates: RoutingCandidate[]
}
export interface OpenFileRouting {
  resolveOpenFileTargets: (link: FileLinkTarget, source?: PaneAddress | null) => OpenFileTargets
  /**
   * Opens the file in the chosen pane or in the external editor. Resolves with false if the pane is closed or refuses the file.
   */
  openFileIn: (targets: OpenFileTargets, target: RoutingCandidate | 'editor') => Promise<boolean>
  /** Opens the file in the first pane that accepts it, or else in the external editor. */
  openFile: (link: FileLinkTarget, source?: PaneAddress | null) => Promise<'handled' | 'editor'>
}

export function useOpenFileRouting(): OpenFileRouting {
  const store = useVelmora()
  const registry = useOpenHandlerRegistry()

  function resolveOpenFileTargets(link: FileLinkTarget, source: PaneAddress | null = null): OpenFileTargets {
    const environment = createRoutingEnvironment(store)
    const env = source && (environment.envOf?.(source.tabId, source.paneId) ?? null)
    const intent: OpenFileTargets['intent'] = {
      kind: 'openFile',
      link,
      source: source && { ...source, env },
      location: store.resolveWorkspaceLocation(link.path),
    }
    const candidates = registry.has('openFile') ? registry.candidates(intent, environment) : []
    return { intent, candidates: candidates.filter(({ paneId }) => paneId !== source?.paneId) }
  }
  async function openFileIn(
    { intent }: OpenFileTargets,
    target: RoutingCandidate | 'editor',
  ): Promise<boolean> {
    if (target === 'editor') {
      await openFileInEditor(intent.link)
      return true
    }
    const { tabId, paneId, handlerId } = target
    if (!(await registry.get(paneId, handlerId)?.handle(intent))) return false
    store.activateTab(tabId)
    store.focusPane(tabId, paneId)
    return true
  }
  return {
    resolveOpenFileTargets,
    openFileIn,
    async openFile(link, source) {
      const targets = resolveOpenFileTargets(link, source)
      const { candidates, intent } = targets
      for (const candidate of candidates) if (await openFileIn(targets, candidate)) return 'handled'
      if (registry.has('openFile')) {
        const declined = candidates.map(({ handlerId, paneId }) => `${paneId}#${handlerId}`)
        console.warn(
          '[open-file] no pane took the link, opening the editor',
          link.path,
          intent.location,
          declined,
        )
      }
      await openFileIn(targets, 'editor')
      return 'editor'
    },
  }
}
