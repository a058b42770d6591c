/*
 * Declares the tools with which an agent shows an artifact or takes a picture of it; both need the
 * same `id`, and nothing here carries out a call.
 */
import type { ClientToolSpec } from './tool-spec.ts'

const id = { type: 'string', description: 'As artifact_list gives it.' }

export const ARTIFACT_PAGE_TOOLS: readonly ClientToolSpec[] = [
  {
    name: 'artifact_open',
    description:
      'Shows an artifact to the person, in a pane. With the browser_id that it answers, the browser tools work in its page.',
    properties: { id },
    required: ['id'],
  },
  {
    name: 'artifact_screenshot',
    description: 'Takes a picture of an artifact, whether it is open or not.',
    properties: { id, full_page: { type: 'boolean' } },
    required: ['id'],
  },
]
