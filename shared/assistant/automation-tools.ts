/*
 * Declares the tools with which an agent creates, changes, fires and deletes automations and
 * writes their storage. Each entry gives a name, a description in words and the arguments, while
 * carrying out a call is left to other code. Common argument types come from `tool-spec.ts`;
 * spreading `TEXT` adds a description to one argument without changing the shared object. The list
 * is joined into `CLIENT_TOOLS`.
 */
import { ANY, FLAG, PLACEMENT, TEXT, type ClientToolSpec } from './tool-spec.ts'

/**
 * `as const` keeps each name as a literal type, from which `ClientToolName` is made, and
 * `satisfies` checks the entries without widening them. Arguments missing from `required` may be
 * left out, so `create_automation` can be called with none. Storage writes require only `store`
 * and `operation`, because the other arguments depend on those two. That the user is asked first
 * is stated in words only; no field of the entry enforces it.
 */
export const AUTOMATION_TOOLS = [
  {
    name: 'create_automation',
    description: 'Create and open a new automation for a project.',
    properties: { project_id: TEXT, name: TEXT, placement: PLACEMENT },
  },
  {
    name: 'modify_automation_graph',
    description: 'Modify a saved automation graph from the App AI composer context.',
    properties: {
      automation_id: TEXT,
      instruction: { ...TEXT, description: 'What the person wants changed, in words.' },
      context_id: TEXT,
    },
    required: ['automation_id', 'instruction'],
  },
  {
    name: 'update_automation_graph',
    description:
      'Replace a saved automation graph with an exact graph from the App AI. Asks the user first when the graph would run unattended in a new way or replaces what nothing can restore.',
    properties: {
      automation_id: TEXT,
      graph: { type: 'object', description: 'The whole graph, as get_automation gives it.' },
      context_id: TEXT,
      expected_updated_at: {
        ...TEXT,
        description: 'Its updatedAt as you read it: what somebody has changed since is not overwritten then.',
      },
    },
    required: ['automation_id', 'graph'],
  },
  {
    name: 'set_automation_enabled',
    description:
      "Turn an automation's triggers on or off. Asks the user first before turning on a graph that runs commands, writes or notifies on its own.",
    properties: { automation_id: TEXT, enabled: FLAG, expected_updated_at: TEXT },
    required: ['automation_id', 'enabled'],
  },
  {
    name: 'delete_automation',
    description: 'Delete a saved automation. Destructive — prompts the user first.',
    properties: { automation_id: TEXT },
    required: ['automation_id'],
  },
  {
    name: 'rename_automation',
    description: 'Rename an automation after the user explicitly confirms the suggested name.',
    properties: { automation_id: TEXT, name: TEXT },
    required: ['automation_id', 'name'],
  },
  {
    name: 'fire_automation_trigger',
    description: 'Fire a manual trigger on a saved automation.',
    properties: { automation_id: TEXT, trigger_node_id: TEXT },
    required: ['automation_id'],
  },
  {
    name: 'write_automation_storage',
    description: 'Write automation storage. Asks the user before overwriting or deleting stored data.',
    properties: {
      store: {
        type: 'string',
        enum: ['kv', 'db'],
        description: 'Single values by their key, or documents in collections.',
      },
      operation: { type: 'string', enum: ['set', 'delete', 'insert', 'update'] },
      key: TEXT,
      value: ANY,
      collection: TEXT,
      document: { type: 'object' },
      filter: { type: 'object' },
      patch: { type: 'object' },
    },
    required: ['store', 'operation'],
  },
] as const satisfies readonly ClientToolSpec[]
