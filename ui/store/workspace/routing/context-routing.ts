import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { paneThreadTabs, threadContextOf } from '@shared/ai/thread-tabs.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { findEnv } from '@shared/project-envs.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { nextTick, shallowReactive } from 'vue'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { startedThreadTitle } from '@/model/ai/threads/thread-entries.ts'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import { distinctNames } from '@/model/workspace/distinct-names.ts'
import { findAiPaneNode } from '@/model/workspace/panes/ai-panes.ts'
import {
  type OpenIntent,
  pickDefaultSink,
  type RoutingCandidate,
  type RoutingChoice,
} from '@/model/workspace/panes/open-intents.ts'
import { describePlace } from '@/model/workspace/panes/pane-boxes.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { usedThreadPanes } from '../../ai/used-threads.ts'
import { useVelmora } from '../../useVelmora.ts'
import { useContextProviders } from './context-providers.ts'
import { type ContextSinks, useContextSinks } from './context-sinks.ts'
import { type OpenHandlerRegistry, useOpenHandlerRegistry } from './open-handler-registry.ts'
import { createRoutingEnvironment } from './routing-environment.ts'

/** Result of sending text to an agent. "opening": a new thread was opened for it. "ambiguous": a dialog asks for the thread. */
export type ContextRouteResult = 'sent' | 'opening' | 'ambiguous' | 'none'
interface RouteOptions {
  /** Hidden thread of the pane. It is shown before it gets the text. */
  threadId?: string
  /** If false, the text stays selected after it was sent. */
  clearSourceSelection?: boolean
  /** A prompt that the user has already written for the agent. */
  promptText?: string
}

export interface ContextRouting {
  /** The text for which the dialog asks for a thread. Null while the dialog is closed. */
  readonly picker: { context: PaneContext | null; clearsSelection: boolean }
  /** Lists the panes that accept the text. If several panes show the same thread, only one is listed. */
  resolveCandidates: (context: PaneContext) => RoutingCandidate[]
  /** Lists these panes, and also their threads that aren't visible. */
  resolveChoices: (context: PaneContext) => RoutingChoice[]
  resolveDefaultSink: (context: PaneContext) => RoutingCandidate | null
  routeToSink: (context: PaneContext, paneId: string, options?: RouteOptions) => Promise<boolean>
  /** Sends the text to the most likely thread. If there are several, a dialog asks for the thread. */
  routeContext: (
    context: PaneContext,
    options?: RouteOptions & { targetPaneId?: string },
  ) => Promise<ContextRouteResult>
  /**
   * Sends the text that is selected in the pane to the most likely thread. If there are several, a dialog asks for the thread.
   */
  captureAndRoute: (paneId: string) => Promise<ContextRouteResult>
  openAiPaneWith: (
    payload: { contexts: PaneContext[]; promptText?: string },
    open: () => Promise<PaneAddress | null>,
  ) => Promise<PaneAddress | null>
  openNewAiThreadFor: (context: PaneContext, promptText?: string) => Promise<void>
  setRoutingError: (message: string) => void
  openSinkPicker: (context: PaneContext, clearsSelection?: boolean) => void
  closeSinkPicker: () => void
}

export const AI_PROMPT_SINK = 'aiPrompt'

type Store = Pick<
  ReturnType<typeof useVelmora>,
  | 'state'
  | 'getPaneEnvLocation'
  | 'getProjectEnvs'
  | 'activateAiThreadTab'
  | 'activateTab'
  | 'focusPane'
  | 'newAiPaneForPane'
>

/** Offers all AI panes as targets, even those that aren't mounted. They receive the text once they are. */
function declareAiPromptHandler(registry: OpenHandlerRegistry, { state }: Pick<Store, 'state'>): void {
  registry.declare({
    bindingKind: 'ai',
    handlerId: AI_PROMPT_SINK,
    kinds: ['context'],
    label: ({ node }) => {
      const key = getBindingRuntimeKey(node.binding, node.id) ?? ''
      const title = startedThreadTitle(state.aiThreadSummaries[threadIdOfSessionKey(key) ?? ''])
      return title || state.aiSessions[key]?.label || 'AI thread'
    },
    detail: ({ node }) => (node.binding?.kind === 'ai' ? node.binding.cwd : ''),
    // A thread that only shows the run of an automation has no composer.
    canHandle: (_, { node }) =>
      !state.aiSessions[getBindingRuntimeKey(node.binding, node.id) ?? '']?.automatedReadOnly,
  })
}

export function createContextRouting(
  registry: OpenHandlerRegistry,
  sinks: ContextSinks,
  store: Store,
): ContextRouting {
  declareAiPromptHandler(registry, store)
  const providers = useContextProviders()
  const picker = shallowReactive({ context: null as PaneContext | null, clearsSelection: true })
  const fail = (title: string) =>
    void useToastQueue().add({ title, color: 'error', icon: 'i-lucide-triangle-alert' })
  const refusal = (label: string) => `${label} could not take the selection.`
  /** Lists what distinguishes threads without a title: their worktree, their unsent text, and their position in the tab. */
  function traitsOf({ paneId, tabId }: RoutingCandidate): string[] {
    const { getPaneEnvLocation, getProjectEnvs, state } = store
    const root = findTab(state, tabId)?.root ?? null
    const place = getPaneEnvLocation(tabId, paneId)
    const env = place && findEnv(getProjectEnvs(place.projectId), place.envId)
    const key = getBindingRuntimeKey(findLeaf(root, paneId)?.binding ?? null, paneId) ?? ''
    const draft = toPlainExcerpt(state.aiSessions[key]?.composer?.text ?? '', 24)
    return [env?.label ?? '', draft && `“${draft}”`, describePlace(root, paneId)]
  }
  const bindingOf = ({ paneId, tabId }: RoutingCandidate) =>
    findAiPaneNode(findTab(store.state, tabId) ?? { root: null }, paneId)?.binding
  const rank = (context: PaneContext) => sinks.candidates(context, createRoutingEnvironment(store))
  function resolveCandidates(context: PaneContext): RoutingCandidate[] {
    const threads = new Set<string>()
    const found = rank(context).filter(candidate => {
      const threadId = bindingOf(candidate)?.threadId
      return !threadId || (!threads.has(threadId) && threads.add(threadId))
    })
    // The dialog lists the threads of other tabs as a group of their own, so their names are numbered separately.
    const isHere = ({ isSameTab, isVisible }: RoutingCandidate) => isSameTab || isVisible
    const names = [true, false].map(here =>
      distinctNames(
        found
          .filter(one => isHere(one) === here)
          .map(one => ({ key: one.paneId, name: one.label, details: traitsOf(one) })),
      ),
    )
    return found.map(one => ({ ...one, label: names[isHere(one) ? 0 : 1]!.get(one.paneId)! }))
  }
  function resolveChoices(context: PaneContext): RoutingChoice[] {
    const found = resolveCandidates(context)
    const listed = new Set(found.map(candidate => bindingOf(candidate)?.threadId))
    return found.flatMap(candidate => {
      const binding = bindingOf(candidate)
      const behind = (binding ? paneThreadTabs(binding) : []).flatMap(threadId => {
        const label = startedThreadTitle(store.state.aiThreadSummaries[threadId])
        if (!label || listed.has(threadId)) return []
        listed.add(threadId)
        return { ...candidate, label, detail: threadContextOf(binding!, threadId).cwd, threadId }
      })
      return [candidate, ...behind]
    })
  }

  const routing: ContextRouting = {
    picker,
    setRoutingError: fail,
    resolveCandidates,
    resolveChoices,
    resolveDefaultSink(context) {
      const found = pickDefaultSink(resolveCandidates(context), usedThreadPanes)
      return found.kind === 'target' ? found.target : null
    },
    async routeToSink(context, paneId, { clearSourceSelection = true, promptText, threadId } = {}) {
      const find = () => rank(context).find(found => found.paneId === paneId)
      const behind = threadId && find()
      if (behind) {
        store.activateTab(behind.tabId)
        store.activateAiThreadTab(behind.tabId, paneId, threadId)
        // Until the pane has switched to the thread, the composer of its previous thread would receive the text.
        await nextTick()
      }
      const candidate = find()
      if (!candidate) {
        const sink = sinks.get(paneId)
        fail(sink ? refusal(sink.label) : 'That pane is no longer open.')
        return false
      }
      const { handlerId, label, tabId } = candidate
      const onDeclined = () => fail(refusal(label))
      const intent: OpenIntent = { kind: 'context', contexts: [context], promptText }
      if (!(await registry.deliver({ paneId, handlerId }, intent, { onDeclined }))) {
        onDeclined()
        return false
      }
      if (clearSourceSelection) providers.get(context.origin.paneId)?.clear()
      if (tabId) {
        store.activateTab(tabId)
        store.focusPane(tabId, paneId)
      }
      return true
    },
    async routeContext(context, { targetPaneId, clearSourceSelection = true } = {}) {
      const found = targetPaneId ? null : pickDefaultSink(resolveCandidates(context), usedThreadPanes)
      if (found?.kind === 'none') {
        await routing.openNewAiThreadFor(context)
        return 'opening'
      }
      if (found?.kind === 'ambiguous') {
        routing.openSinkPicker(context, clearSourceSelection)
        return 'ambiguous'
      }
      const paneId = targetPaneId ?? found!.target.paneId
      return (await routing.routeToSink(context, paneId, { clearSourceSelection })) ? 'sent' : 'none'
    },
    async captureAndRoute(paneId) {
      const context = providers.getActive(paneId)?.capture()
      return context ? routing.routeContext(context) : 'none'
    },
    async openAiPaneWith(payload, open) {
      try {
        const address = await open()
        if (!address) throw new Error('Could not open an AI thread.')
        const target = { paneId: address.paneId, handlerId: AI_PROMPT_SINK }
        const onDeclined = () => fail(refusal('The new AI thread'))
        // The new pane's composer isn't mounted yet. The registry keeps the text until it is.
        if (!(await registry.deliver(target, { kind: 'context', ...payload }, { onDeclined }))) onDeclined()
        return address
      } catch (error) {
        fail(toErrorMessage(error))
        return null
      }
    },
    async openNewAiThreadFor(context, promptText) {
      const { paneId, tabId } = context.origin
      await routing.openAiPaneWith({ contexts: [context], promptText }, () =>
        store.newAiPaneForPane(tabId, paneId),
      )
    },
    openSinkPicker(context, clearsSelection = true) {
      Object.assign(picker, { context, clearsSelection })
    },
    closeSinkPicker() {
      Object.assign(picker, { context: null, clearsSelection: true })
    },
  }
  return routing
}

let routing: ContextRouting | undefined
export function useContextRouting(): ContextRouting {
  return (routing ??= createContextRouting(useOpenHandlerRegistry(), useContextSinks(), useVelmora()))
}
