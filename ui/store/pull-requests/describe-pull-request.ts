/*
 * Builds a prompt from a branch's changes, has an agent answer it and turns the answer into a
 * title and a body. The backend does the first and last step: it prepares the request and
 * normalizes the raw text that readReply puts together. A template, if given, is appended to the
 * prepared prompt.
 */
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { ephemeralReplyInstruction, runEphemeralAiRequest } from '../ai/prompts/one-shot-requests.ts'
import { projectForgeLabel } from '../forges/forge-repos.ts'

/**
 * Sent along with the request. The reply is still parsed as unknown data, and readReply itself
 * insists only on a title that is a string.
 */
const RESPONSE_SCHEMA = {
  type: 'object',
  additionalProperties: false,
  required: ['title', 'body'],
  properties: {
    title: { type: 'string', minLength: 1, maxLength: 120 },
    body: { type: 'string', maxLength: 6000 },
  },
}

/**
 * Joins the parts with a blank line: title "Fix cart" and body "Adds tests" become "Fix
 * cart\n\nAdds tests". A body that is missing or no string becomes empty text.
 */
function readReply(reply: string): string {
  let answer: { title?: unknown; body?: unknown } | null
  try {
    answer = JSON.parse(reply)
  } catch {
    // Broken JSON then ends in the same TypeError as JSON without a title.
    answer = null
  }
  if (typeof answer?.title !== 'string')
    throw new TypeError('Pull request description generation returned an invalid response payload')
  return `${answer.title}\n\n${typeof answer.body === 'string' ? answer.body : ''}`
}

const fillIn = (template: string) =>
  `The description has to be the repository's template below, filled in. Keep its headings and lists, also for a small change, and tick a box only if the diff shows that it is true.\n\n<template>\n${template}\n</template>`

/**
 * Has an agent write a title and a description for the changes in a branch. Resolves with null without a backend, an agent or
 * changes. Rejects if the request fails.
 */
export async function generatePullRequestDescription({
  template,
  ...of
}: {
  projectId: string
  cwd: string
  base: string
  head: string
  /** The repository's template for descriptions. Null if the agent shouldn't fill it in. */
  template: string | null
}): Promise<{ title: string; body: string } | null> {
  if (!hasBackend()) return null
  // The rest object holds everything but the template, which only matters for the prompt below.
  const prepared = await invokeBackend('prepare_pull_request_description', of)
  if (!prepared) return null
  const reply = await runEphemeralAiRequest({
    ...prepared,
    prompt: template ? `${prepared.prompt}\n\n${fillIn(template)}` : prepared.prompt,
    label: 'pr-description-gen',
    threadPrefix: 'pr-description-gen',
    timeoutMs: 300_000,
    purpose: 'Pull request description generation',
    responseSchema: RESPONSE_SCHEMA,
    systemPrompt: `${ephemeralReplyInstruction}\n\nYou are drafting the title and description of a pull request on ${projectForgeLabel(of.projectId)}. Produce only the requested structured response. Do not narrate what you are doing, do not mention reading files, and do not copy diff truncation markers.`,
  })
  return await invokeBackend('normalize_generated_pull_request_description', { raw: readReply(reply) })
}
