import type { ContextLocator, PaneContext } from '@shared/ai/prompt-records.ts'
import type {
  OpenIntent,
  RouteOptions,
  RoutingCandidate,
  RoutingEnvironment,
} from '@/model/workspace/panes/open-intents.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { createKeyedEntries } from '../base/keyed-entries.ts'
import {
  type OpenHandler,
  type OpenHandlerRegistry,
  useOpenHandlerRegistry,
} from './open-handler-registry.ts'

/** A pane that can receive selected text from other panes. `label` and `detail` may be getters. */
export interface ContextSink extends PaneAddress, RouteOptions {
  sinkId: string
  label: string
  detail: string
  accepts: '*' | readonly ContextLocator['kind'][]
  canAccept?: (context: PaneContext) => boolean
  /** Adds the text to the pane. Returns false if the pane refuses it after all. */
  accept: (context: PaneContext) => boolean | Promise<boolean>
  insertPrompt?: (text: string) => void
}

export interface ContextSinks {
  register: (paneId: string, sink: ContextSink) => () => void
  get: (paneId: string) => ContextSink | null
  /** Lists the panes that accept the text. The most suitable one comes first. */
  candidates: (context: PaneContext, environment?: RoutingEnvironment) => RoutingCandidate[]
}

function sinkAcceptsContext({ accepts, canAccept }: ContextSink, context: PaneContext): boolean {
  return (accepts === '*' || accepts.includes(context.locator.kind)) && (canAccept?.(context) ?? true)
}
async function deliverContextsToSink(sink: ContextSink, intent: OpenIntent): Promise<boolean> {
  if (intent.kind !== 'context') return false
  for (const context of intent.contexts) if (!(await sink.accept(context))) return false
  const text = intent.promptText?.trim()
  if (text) sink.insertPrompt?.(text)
  return true
}
function createContextSinkAdapter(sink: ContextSink): OpenHandler {
  return {
    handlerId: sink.sinkId,
    get paneId() {
      return sink.paneId
    },
    get tabId() {
      return sink.tabId
    },
    get label() {
      return sink.label
    },
    get detail() {
      return sink.detail
    },
    priority: sink.priority,
    icon: sink.icon,
    routing: sink.routing,
    kinds: ['context'],
    canHandle: intent =>
      intent.kind === 'context' && intent.contexts.every(context => sinkAcceptsContext(sink, context)),
    handle: intent => deliverContextsToSink(sink, intent),
  }
}

export function createContextSinks(registry: OpenHandlerRegistry): ContextSinks {
  const sinks = createKeyedEntries<ContextSink>()
  return {
    register(paneId, sink) {
      const removers = [sinks.set(paneId, sink), registry.register(paneId, createContextSinkAdapter(sink))]
      return () => removers.forEach(remove => remove())
    },
    get: paneId => (paneId ? sinks.get(paneId) : null),
    candidates: (context, environment) =>
      registry.candidates({ kind: 'context', contexts: [context] }, environment),
  }
}

let sinks: ContextSinks | undefined
export function useContextSinks(): ContextSinks {
  return (sinks ??= createContextSinks(useOpenHandlerRegistry()))
}
