/*
 * Decides how a tool call is presented: its kind, icon, verbs, label, target and, for the
 * application's own tools, a sentence with links and buttons. `classifyToolCall` first recognizes
 * the tool by server and name, then takes the defaults of the kind and lets an artifact or browser
 * summary override them. `presentUndone` works on that result and rewords it for a call that
 * failed or was cancelled. Recognition depends on the server patterns and name lists here, so a
 * tool with the same name on a foreign server isn't treated as the application's.
 */
import { pastTenseFirstWord } from '@shared/assistant/describe-tool-use.ts'
import { appToolLabels } from './app-tool-labels.ts'
import { appSentence, appToolSummary } from './app-tool-summary.ts'
import { artifactToolSummaryOf, type FamilySummary, isBrowserToolName } from './tool-families.ts'
import {
  type CallToClassify,
  inferToolKind,
  mcpServerOfToolName,
  type ToolCallKind,
  toolKindPresentation,
  toolServerAndName,
  toolTargetFromInput,
  undoneVerb,
} from './tool-kinds.ts'
import { type ToolAction, toolOutputActions, type ToolRef } from './tool-refs.ts'
import { isRecord, parseMaybeJson, textOf } from '../tool-values.ts'
import { toolDisplayName } from '../ui-message.ts'

/**
 * `verb` is for a finished call and `liveVerb` for a running one. `target`, `line` and `server`
 * are null if the call doesn't give them.
 */
export interface ToolCallPresentation {
  kind: ToolCallKind
  icon: string
  verb: string
  liveVerb: string
  /** Set for the application's own tool servers. */
  family?: FamilySummary['family']
  label: string
  target: string | null
  line: number | null
  server: string | null
  /** Only for the application's own tools: the whole sentence, its start before the links to `refs`, and buttons. */
  sentence?: string
  /**
   * Set together with `refs`, and only if there is at least one link.
   */
  sentenceLead?: string
  refs?: ToolRef[]
  actions?: ToolAction[]
}

/**
 * These tools act on an existing thread. The list is spread into `threadToolNames` and so into the
 * kind "thread", which means that a name added here is recognized there too.
 */
export const threadActionToolNames: readonly string[] = [
  'respond_thread_plan',
  'respond_thread_permission',
  'answer_thread_question',
  'edit_thread_queue',
  'update_thread_settings',
  'stop_thread',
  'stop_thread_background_task',
  'compact_thread',
  'update_thread',
]
const threadToolNames: readonly string[] = [
  'get_thread',
  'create_thread',
  'open_thread',
  'load_thread',
  ...threadActionToolNames,
]
const threadKindToolNames = new Set([
  'list_threads',
  'message_thread',
  'ask_orvo',
  'draft_agent',
  'list_agents',
  'call_agent',
  ...threadToolNames,
])

/**
 * The server patterns are anchored at both ends, so a longer name that merely contains one of them
 * doesn't match.
 */
const APP_SERVER = /^velmora(?:-app-tools|_app_tools)$/i
const THREAD_SERVER = /^velmora-thread-[\da-f]{6}$/i
/**
 * Accepted only for browser tools. `recognizeAppTool` doesn't test it, so other tools on such a
 * server aren't classified as "app" or "thread".
 */
const AGENT_SERVER = /^orvo-agent-[\da-f]{6}$/i

export interface AppTool {
  name: string
  kind: 'thread' | 'app'
}
/** Recognizes a call to one of the application's tools; null for other servers, even if their tool has the same name. */
export function recognizeAppTool(name: string, input: unknown): AppTool | null {
  const { server, tool } = toolServerAndName(name, input)
  // A call without a server passes: some agents send the bare name, and then the name alone
  // decides.
  if (server && !APP_SERVER.test(server) && !THREAD_SERVER.test(server)) return null
  // Checked before the labels, so a name found in both is a thread tool.
  if (threadKindToolNames.has(tool)) return { name: tool, kind: 'thread' }
  // `Object.hasOwn` keeps inherited names such as "constructor" from counting as tools.
  return Object.hasOwn(appToolLabels, tool) ? { name: tool, kind: 'app' } : null
}
export function isBrowserToolCall(name: string, input: unknown): boolean {
  const { server, tool } = toolServerAndName(name, input)
  const isOurs = !server || [APP_SERVER, THREAD_SERVER, AGENT_SERVER].some(own => own.test(server))
  return isOurs && isBrowserToolName(tool)
}

/** Returns the description of a subagent's task, which is also its name in the list of subagents. */
function subagentName({ input, name }: CallToClassify): string | null {
  const value = parseMaybeJson(input)
  // A call is a subagent's if it is named exactly "task" or "agent", in any case, or if its input
  // has a `subagent_type`.
  if (!isRecord(value) || !(/^(?:task|agent)$/i.test(name) || textOf(value.subagent_type))) return null
  return textOf(value.description) || null
}

/**
 * Precedence: a subagent's description, a display name in words, then a label made from the
 * recognized tool. Unrecognized tools leave the choice to `toolDisplayName`.
 */
function displayLabel(call: CallToClassify, tool: AppTool | null): string {
  // An application tool with a description in its input must not be taken for a subagent.
  const subagent = tool ? null : subagentName(call)
  if (subagent) return subagent
  // Some agents send the tool's technical name as its display name. It isn't shown.
  const isTechnical = (name: string) =>
    name.endsWith(tool?.name ?? ' ') || recognizeAppTool(name, null) !== null
  const isNamed = call.displayName && !isTechnical(call.displayName)
  if (isNamed || !tool) return toolDisplayName(call.name, call.displayName)
  // The lookup can't miss, since `recognizeAppTool` gives the kind "app" only to names in
  // `appToolLabels`. Thread tools have no entry to rely on, so their label is made from the name:
  // "message_thread" becomes "Message Thread".
  if (tool.kind === 'app') return appToolLabels[tool.name]!
  return tool.name.replace(
    /(?:^|_)(\w)/g,
    (start, letter: string) => (start.startsWith('_') ? ' ' : '') + letter.toUpperCase(),
  )
}

/**
 * Builds the fields that only calls of kind "app" have. `classifyToolCall` spreads them last.
 */
function appFields(
  { name }: AppTool,
  label: string,
  { input, output }: CallToClassify,
  family: FamilySummary | null,
): Pick<ToolCallPresentation, 'sentence' | 'sentenceLead' | 'refs' | 'actions'> {
  const actions = toolOutputActions(name, output)
  // Artifact tools already have a phrase and a target, which make the sentence: "Created artifact
  // · Counter". They get no links.
  if (family?.family === 'artifact')
    return { sentence: [family.verb, family.target].filter(Boolean).join(' · '), actions }
  const { lead, refs } = appToolSummary(name, label, input, output)
  const sentence = appSentence(name, label, input, output)
  return refs.length ? { sentence, sentenceLead: lead, refs, actions } : { sentence, actions }
}

export function classifyToolCall(call: CallToClassify): ToolCallPresentation {
  const { input, locations, name, output } = call
  // Read from the name only, while `recognizeAppTool` also looks at the input. A generic "call"
  // with the server in its input therefore has null here.
  const server = mcpServerOfToolName(name)
  const tool = recognizeAppTool(name, input)
  // The browser test comes first because it accepts agent servers, which `recognizeAppTool`
  // rejects. Inference is left for calls that neither of them recognizes.
  const kind: ToolCallKind = isBrowserToolCall(name, input)
    ? 'browser'
    : (tool?.kind ?? inferToolKind(call, server))
  const label = displayLabel(call, tool)
  // A recognized tool outside the artifact family keeps its own label. Without this condition the
  // general fallback of `artifactToolSummaryOf` would replace "Create Task" by a phrase in the
  // past tense.
  const family =
    !tool || tool.name.startsWith('artifact_')
      ? artifactToolSummaryOf(name, input, output, call.displayName)
      : null
  // Only the first location is shown, as the target and its line.
  const location = locations?.[0]
  // The order of the spreads matters: the kind gives default icon and verbs, and the family
  // replaces them.
  return {
    kind,
    ...toolKindPresentation[kind],
    ...(family && { family: family.family, verb: family.verb, liveVerb: family.liveVerb }),
    ...(family?.family === 'artifact' && { icon: 'i-lucide-library' }),
    label: family?.verb ?? label,
    // The location of a command is only its working directory, so it isn't the target.
    target:
      kind === 'execute'
        ? (toolTargetFromInput(call) ?? call.displayName ?? null)
        : (location?.path ?? (family ? family.target : toolTargetFromInput(call))),
    line: location?.line ?? null,
    server: kind === 'mcp' && !family ? server : null,
    ...(kind === 'app' && tool && appFields(tool, label, call, family)),
  }
}

/** Changes the label of a call that failed or was cancelled: it changed nothing, so "Created Task" becomes "Create Task". */
export function presentUndone(call: ToolCallPresentation): ToolCallPresentation {
  // A family holds its own phrases, so "Creating artifact" gives "Create artifact". Otherwise the
  // label is already in the plain form and its past form is what the sentence should start with.
  const [done, label] = call.family
    ? [call.verb, undoneVerb(call.liveVerb)]
    : [pastTenseFirstWord(call.label), call.label]
  // Swaps only the start, which keeps the rest: "Created Task · Notes" becomes "Create Task ·
  // Notes". A text with another start, or none, is replaced by the label, so it can't claim a
  // change that didn't happen.
  const undone = (text = '') => (text.startsWith(done) ? label + text.slice(done.length) : label)
  return {
    ...call,
    icon: 'i-lucide-wrench',
    sentence: undone(call.sentence),
    ...(call.refs && { sentenceLead: undone(call.sentenceLead) }),
  }
}
