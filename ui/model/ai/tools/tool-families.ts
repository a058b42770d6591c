/*
 * Summarizes calls to the application's artifact and browser tools as a past phrase, a live phrase
 * and a target. `artifactToolSummaryOf` checks the server, then looks the tool up in `TOOLS`,
 * whose entries hold both phrases and a function that finds the target. `artifact_data` gets its
 * phrases from its action instead, and a tool on an own server that isn't in the table gets a
 * phrase made from its name. Targets come from the arguments, from the output or from both, so a
 * summary can change once the output arrives.
 */
import { toolVerbs } from '@shared/assistant/describe-tool-use.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { findArtifactType } from '../../library/artifact-types.ts'
import { toolServerAndName } from './tool-kinds.ts'
import { type Fields, isRecord, textOf, toolCallArguments, unwrapToolOutput } from '../tool-values.ts'

/**
 * "app" marks a tool on an own server without an entry in `TOOLS`; its two verbs are the same and
 * it has no target.
 */
export interface FamilySummary {
  family: 'artifact' | 'browser' | 'app'
  verb: string
  liveVerb: string
  target: string | null
}

/**
 * Wider than the patterns used to classify a call: it also admits the task, pr and split servers,
 * whose tools then get a phrase from the fallback below.
 */
const OWN_SERVER =
  /^(?:velmora[-_]app[-_]tools|(?:velmora-(?:thread|task-tools|pr|split)|orvo-agent)-[\da-f]{6})$/i

/**
 * Looked up before `toolVerbs`, so an entry here wins. Keys need their capital, since the lookup
 * is exact.
 */
const MORE_VERBS: Readonly<Record<string, string>> = {
  Answer: 'Answered',
  Ask: 'Asked',
  Call: 'Called',
  Compact: 'Compacted',
  Draft: 'Drafted',
  Finish: 'Finished',
  Message: 'Messaged',
  Propose: 'Proposed',
  Record: 'Recorded',
  Remove: 'Removed',
  Reorder: 'Reordered',
  Report: 'Reported',
  Respond: 'Responded',
}
/** Turns "Report Progress" into "Reported progress". */
function pastTenseLabel(label: string): string {
  const [first = '', ...rest] = label.split(/\s+/)
  // A first word found in neither table stays as it is, so an unknown verb isn't given a made-up
  // past form.
  return [MORE_VERBS[first] ?? toolVerbs[first] ?? first, ...rest.map(word => word.toLowerCase())].join(' ')
}

/**
 * Expects the title at `artifact.title` in the unwrapped output; another shape or an empty title
 * gives null.
 */
function artifactTitleOfOutput(output: unknown): string | null {
  const value = unwrapToolOutput(output)
  return (isRecord(value) && isRecord(value.artifact) && textOf(value.artifact.title)) || null
}

/**
 * Something that isn't a list counts as 0 instead of failing.
 */
const counted = (list: unknown, one: string) => pluralizeCount(Array.isArray(list) ? list.length : 0, one)
/**
 * Phrases for `artifact_data` by its action. `output` must already be unwrapped, because `docs` is
 * read from it directly.
 */
function dataCollectionToolSummary(fields: Fields, output: unknown): { past: string; live: string } {
  const { action, docId, ops } = fields
  const collection = textOf(fields.collection) || 'data'
  // Null means that there is no list of documents, which differs from an empty list: a query then
  // reads "Queried notes" without a count.
  const docs = isRecord(output) && Array.isArray(output.docs) ? (output.docs as unknown[]) : null
  // If the arguments name no document, the first returned one gives the id, for example when a
  // write was sent without an id.
  const id = textOf(docId) || (docs && isRecord(docs[0]) ? textOf(docs[0].id) : '')
  // Pairs both tenses with one object, which is the collection unless another is passed.
  const both = (past: string, live: string, object = collection) => ({
    past: `${past} ${object}`,
    live: `${live} ${object}`,
  })
  // With the collection "notes" and the id "n1", a set reads "Wrote notes/n1"; without an id it
  // reads "Wrote notes".
  const ofDocument = (past: string, live: string) => both(past, live, id ? `${collection}/${id}` : collection)
  switch (action) {
    case 'collections':
      return both('Listed', 'Listing', 'data collections')
    case 'query':
      // Only the past phrase can hold a count, since the documents are in the output.
      return {
        past: docs ? `Queried ${counted(docs, 'doc')} from ${collection}` : `Queried ${collection}`,
        live: `Querying ${collection}`,
      }
    case 'clear':
      return both('Cleared', 'Clearing')
    case 'drop':
      return both('Deleted collection', 'Deleting collection')
    case 'batch':
      // The object is the number of changes, as one batch can hold several operations.
      return both('Ran', 'Running', counted(ops, 'data change'))
    case 'get':
      return ofDocument('Read', 'Reading')
    case 'set':
      return ofDocument('Wrote', 'Writing')
    case 'update':
      return ofDocument('Updated', 'Updating')
    case 'delete':
      return ofDocument('Deleted', 'Deleting')
    // An unknown or missing action gives the same general phrase as the table.
    default:
      return both('Used', 'Using', 'artifact data')
  }
}

type Target = (fields: Fields, output: unknown) => string | null
/**
 * Returns a function that takes the first key with text, so the order of keys is their precedence:
 * `argument('ref', 'selector')` shows the selector only without a ref.
 */
const argument =
  (...keys: string[]): Target =>
  fields =>
    keys.map(key => textOf(fields[key])).find(Boolean) ?? null
/**
 * Prefers the title in the output to the bare id. Until there is an output, the id is shown.
 */
const titled: Target = (fields, output) => artifactTitleOfOutput(output) ?? argument('id')(fields, output)
const none: Target = () => null

/**
 * The keys also decide what counts as a browser tool, so an entry added here with the prefix
 * "browser_" changes how calls are classified. An update shows the title in its arguments first,
 * then the one in the output, then the id.
 */
const TOOLS: Readonly<Record<string, readonly [past: string, live: string, target: Target]>> = {
  artifact_guide: [
    'Read artifact guide',
    'Reading artifact guide',
    ({ type }) => findArtifactType(type)?.label ?? (textOf(type) || null),
  ],
  artifact_create: ['Created artifact', 'Creating artifact', argument('title')],
  artifact_update: [
    'Updated artifact',
    'Updating artifact',
    (fields, output) => argument('title')(fields, output) ?? titled(fields, output),
  ],
  artifact_read: ['Read artifact', 'Reading artifact', titled],
  artifact_list: ['Listed artifacts', 'Listing artifacts', argument('query')],
  artifact_delete: ['Deleted artifact', 'Deleting artifact', titled],
  artifact_open: ['Opened artifact', 'Opening artifact', titled],
  artifact_screenshot: ['Took screenshot of artifact', 'Taking screenshot of artifact', titled],
  artifact_data: ['Used artifact data', 'Using artifact data', titled],
  browser_list: ['Listed browser tabs', 'Listing browser tabs', none],
  browser_open: ['Opened browser', 'Opening browser', argument('url')],
  browser_navigate: ['Navigated browser', 'Navigating browser', argument('url', 'action')],
  browser_snapshot: ['Read page', 'Reading page', none],
  browser_click: ['Clicked element', 'Clicking element', argument('ref', 'selector')],
  browser_type: ['Typed text', 'Typing text', argument('text')],
  browser_press_key: ['Pressed key', 'Pressing key', argument('key')],
  browser_scroll: ['Scrolled page', 'Scrolling page', argument('ref', 'selector')],
  browser_evaluate: ['Ran script in page', 'Running script in page', none],
  browser_wait_for: ['Waited for page', 'Waiting for page', argument('text', 'selector')],
  browser_screenshot: ['Took page screenshot', 'Taking page screenshot', none],
  browser_console_logs: ['Read console logs', 'Reading console logs', none],
}
export const isBrowserToolName = (name: string): boolean =>
  name.startsWith('browser_') && Object.hasOwn(TOOLS, name)

/** Summarizes a call to one of the application's artifact tools; null for other servers. */
export function artifactToolSummaryOf(
  name: string,
  input: unknown,
  output: unknown,
  displayName?: string | null,
): FamilySummary | null {
  const { server, tool } = toolServerAndName(name, input)
  // Unlike the classification, this needs a server: a bare "browser_click" gets no summary here.
  if (!server || !OWN_SERVER.test(server)) return null
  // Must come before the lookup below, which assumes that the entry exists.
  if (!Object.hasOwn(TOOLS, tool)) {
    const words = tool.replaceAll('_', ' ')
    // Some agents send the tool's technical name as its display name. It isn't shown.
    const given = displayName?.endsWith(tool) ? null : displayName
    // A display name in words is preferred. Otherwise "write_task_plan" becomes "Write task plan"
    // before its first word is put into the past tense.
    const verb = pastTenseLabel(given || words.charAt(0).toUpperCase() + words.slice(1))
    return { family: 'app', verb, liveVerb: verb, target: null }
  }
  const fields = toolCallArguments(input)
  const [past, live, target] = TOOLS[tool]!
  // Only the phrases differ for `artifact_data`; its target still comes from the table.
  const phrase =
    tool === 'artifact_data' ? dataCollectionToolSummary(fields, unwrapToolOutput(output)) : { past, live }
  return {
    family: isBrowserToolName(tool) ? 'browser' : 'artifact',
    verb: phrase.past,
    liveVerb: phrase.live,
    target: target(fields, output),
  }
}
