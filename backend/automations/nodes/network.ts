/*
 * Sends HTTP and GraphQL requests and turns whatever happens into one kind of answer. Both steps
 * prepare a body and default headers, then hand over to `ask`, which adds the node's own headers,
 * applies the timeout and reads the body up to a limit. A request that got no response becomes an
 * answer with status 0. The answer is noted before the step decides whether to fail, so a failed
 * step still shows it.
 */
import type { networkNodes as known } from '@shared/automations/nodes/network.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { sendRequest } from '../../network.ts'
import {
  fieldText,
  filledAddress,
  filledObject,
  filledText,
  jsonText,
  keep,
  type NodeContext,
  type NodeResult,
  numberField,
  type StepsOf,
} from '../run-context.ts'

type Steps = StepsOf<typeof known>

/**
 * `ok` is false for an error status, for an error found in the body and for a request without a
 * response. `json` is null if the body is no JSON.
 */
interface Answer {
  ok: boolean
  status: number
  headers: Record<string, string>
  body: string
  json: unknown
  error: string | null
}
/**
 * Compared with the length of the decoded text, which counts UTF-16 units rather than bytes.
 */
const MAX_BODY = 20 * 1024 * 1024
/** Reads the text of an answer. Its length is limited, because a server may send data without end. */
async function readBody(response: Response): Promise<string> {
  const decoder = new TextDecoder()
  const reader = response.body?.getReader()
  let text = ''
  for (let part = await reader?.read(); part && !part.done; part = await reader!.read()) {
    // With `stream`, a character whose bytes are split between two parts is held back until the
    // rest arrives.
    text += decoder.decode(part.value, { stream: true })
    if (text.length <= MAX_BODY) continue
    // Cancelling tells the source to stop; merely leaving the loop would leave the rest of the
    // body pending.
    await reader!.cancel()
    throw new Error('The answer is longer than 20 MB.')
  }
  // The last call flushes bytes of an unfinished character. A response without a body gives an
  // empty text.
  return text + decoder.decode()
}
const readJson = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
async function ask(
  context: NodeContext<'failOnError' | 'headers' | 'outputVariable' | 'timeoutMs' | 'url'>,
  init: RequestInit,
  /** Finds an error in the body of a response whose status reports success. */
  findError: (json: unknown) => string | null = () => null,
): Promise<NodeResult> {
  const url = filledAddress(context)
  if (!/^https?:\/\//i.test(url)) throw new Error('The address must begin with http:// or https://.')
  const headers = Object.entries(filledObject(context, 'headers'))
  // Header values must be text, so numbers and booleans from the filled object are converted.
  const own = Object.fromEntries(headers.map(([name, value]) => [name, String(value)]))
  const timeoutMs = numberField(context, 'timeoutMs')
  // A timeout of 0 or none adds no signal, so then just the end of the run can abort the request.
  const signals = [context.signal, ...(timeoutMs ? [AbortSignal.timeout(timeoutMs)] : [])]
  let answer: Answer
  try {
    const response = await sendRequest(url, {
      ...init,
      headers: { ...(init.headers as Record<string, string>), ...own },
      signal: AbortSignal.any(signals),
    })
    const body = await readBody(response)
    const json = readJson(body)
    const error = findError(json)
    answer = {
      ok: response.ok && error === null,
      status: response.status,
      headers: Object.fromEntries(response.headers),
      body,
      json,
      error,
    }
  } catch (error) {
    // A stopped run has to end the step. A timeout aborts another signal, so it passes this line
    // and becomes an answer with status 0.
    context.signal.throwIfAborted()
    // `fetch` hides the real reason, such as a refused connection, in `cause`.
    const reason = toErrorMessage((error as Error).cause ?? error)
    answer = { ok: false, status: 0, headers: {}, body: '', json: null, error: reason }
  }
  context.note({ output: answer })
  const { failOnError, outputVariable } = context.node.data
  // Without a response the step fails, unless its output variable is read somewhere: then the
  // graph can handle the error itself. Error statuses such as 404 fail it just when `failOnError`
  // is true.
  const isUnsent = answer.status === 0 && !context.isRead(outputVariable)
  if (isUnsent || (!answer.ok && failOnError === true))
    throw new Error(answer.error ?? `The server answered ${answer.status}.`)
  return keep(context, answer)
}

const httpRequest: Steps['httpRequestAction'] = context => {
  const { method } = context.node.data
  const text = fieldText(context, 'body')
  // A body that starts with { or [ is taken for JSON, but {{ begins a placeholder: {"a":1} matches
  // and {{text}} doesn't.
  const isJson = /^\s*(?:\{(?!\{)|\[)/.test(text)
  const body = isJson ? jsonText(context, 'body') : filledText(context, 'body')
  const headers = isJson ? { 'content-type': 'application/json' } : undefined
  // `fetch` rejects a GET request with a body, so the body and its content type are left out
  // there, as they are when the body is empty.
  return ask(context, { method: String(method), ...(method !== 'GET' && body && { body, headers }) })
}
/** GraphQL servers also answer a failed request with status 200, and list the errors in the body. */
function findGraphqlError(json: unknown): string | null {
  const errors = isPlainRecord(json) && Array.isArray(json.errors) ? (json.errors as unknown[]) : []
  if (!errors.length) return null
  // Entries without a text message are dropped. If none is left, the general sentence below still
  // marks the answer as failed.
  const messages = errors.flatMap(error =>
    isPlainRecord(error) && typeof error.message === 'string' ? error.message : [],
  )
  return messages.join('\n') || 'The server reports an error.'
}
const graphqlRequest: Steps['graphqlRequestAction'] = context => {
  // `operationName` is left out when its field is empty, instead of being sent as an empty text.
  const request = {
    query: filledText(context, 'query'),
    variables: filledObject(context, 'variables'),
    ...(fieldText(context, 'operationName') && { operationName: filledText(context, 'operationName') }),
  }
  const headers = { 'content-type': 'application/json' }
  return ask(context, { method: 'POST', body: JSON.stringify(request), headers }, findGraphqlError)
}

export const networkNodes: Steps = {
  httpRequestAction: httpRequest,
  graphqlRequestAction: graphqlRequest,
}
