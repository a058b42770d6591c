/*
 * Tool specs that let the assistant read and change app settings, shortcuts, global variables and
 * Git worktree copy patterns. They are pure data: a name, a description for the model and a JSON
 * Schema per argument; nothing here runs a tool. "as const" keeps each name as a literal type,
 * while "satisfies" checks the entries against ClientToolSpec without widening them. An argument
 * absent from "required" is optional, so a tool without that list accepts an empty call. The usual
 * path is a list or get tool first, then a change by the key, name or id it returned.
 */
import { ANY, TEXT, TEXTS, type ClientToolSpec } from './tool-spec.ts'

/**
 * Setting replaces the whole pattern list of one scope, so a caller that wants to add one pattern
 * must read first and send the old ones along. Only "patterns" is required: a call without "scope"
 * or "project_id" still fits the schema. The preview only reads, yet its name has none of the
 * prefixes that mark a tool as changing nothing.
 */
export const COPY_PATTERN_TOOLS = [
  {
    name: 'get_git_worktree_copy_patterns',
    description:
      'Read draft Git worktree copy patterns, projects, selected scope, and effective patterns before editing.',
    properties: { context_id: TEXT },
  },
  {
    name: 'set_git_worktree_copy_patterns',
    description:
      'Replace one draft Git worktree copy-pattern scope after reading current patterns; preserve unrelated existing scopes.',
    properties: {
      patterns: TEXTS,
      scope: { type: 'string', enum: ['allProjects', 'project'] },
      project_id: TEXT,
      context_id: TEXT,
    },
    required: ['patterns'],
  },
  {
    name: 'preview_git_worktree_copy_patterns',
    description: 'Preview files matched by the current draft Git worktree copy patterns after an edit.',
    properties: { project_id: TEXT, context_id: TEXT },
  },
] as const satisfies readonly ClientToolSpec[]

/**
 * A variable is found by its name, so renaming needs two arguments: "name" for the present one and
 * "new_name" for the next. ANY carries no "type", which in JSON Schema admits null, numbers, lists
 * and objects alike. Creating demands a value; updating does not, so a description can be edited
 * alone.
 */
export const VARIABLE_TOOLS = [
  {
    name: 'list_global_variables',
    description: 'List draft global variables available to every automation.',
    properties: { context_id: TEXT },
  },
  {
    name: 'get_global_variable',
    description: 'Read one draft global variable by name.',
    properties: { name: TEXT, context_id: TEXT },
    required: ['name'],
  },
  {
    name: 'create_global_variable',
    description:
      'Create a global variable with a JSON value. Saves automatically and is undoable from Settings history.',
    properties: { name: TEXT, description: TEXT, value: ANY, context_id: TEXT },
    required: ['name', 'value'],
  },
  {
    name: 'update_global_variable',
    description: 'Update a draft global variable name, description, and/or JSON value.',
    properties: { name: TEXT, new_name: TEXT, description: TEXT, value: ANY, context_id: TEXT },
    required: ['name'],
  },
  {
    name: 'delete_global_variable',
    description:
      'Delete a global variable by name. Saves automatically and is undoable from Settings history.',
    properties: { name: TEXT, context_id: TEXT },
    required: ['name'],
  },
] as const satisfies readonly ClientToolSpec[]

/**
 * The long description of set_setting is the only place where the model learns how partial values
 * work, so keep it in step with the handler. By its terms, sending {"b": null} for a record {"a":
 * 1, "b": 2} leaves {"a": 1}. The binding spreads TEXT into a new object to add its hint; writing
 * to TEXT itself would change every schema that shares it.
 */
export const SETTINGS_TOOLS = [
  {
    name: 'list_settings',
    description: 'List app settings with their current value and default, optionally filtered by section.',
    properties: { section: TEXT },
  },
  {
    name: 'get_setting',
    description: 'Read one app setting by key.',
    properties: { key: TEXT },
    required: ['key'],
  },
  {
    name: 'set_setting',
    description:
      'Change one app setting. Saves automatically and is undoable from Settings history. Of a record, or a list whose entries have ids, pass only what changes: all else stays. null removes a field, {"id": "…", "remove": true} an entry. To reorder a list, pass the ids of all entries.',
    properties: { key: TEXT, value: ANY },
    required: ['key', 'value'],
  },
  {
    name: 'reset_setting',
    description: 'Reset one app setting to its default value in the Settings draft.',
    properties: { key: TEXT },
    required: ['key'],
  },
  {
    name: 'list_keyboard_shortcuts',
    description:
      'List keyboard shortcut actions with default and effective bindings, scope, conflicts and shadowing warnings. Optionally filter by group.',
    properties: { group: TEXT },
  },
  {
    name: 'get_keyboard_shortcut',
    description: 'Read one keyboard shortcut action by id.',
    properties: { action_id: TEXT },
    required: ['action_id'],
  },
  {
    name: 'set_keyboard_shortcut',
    description: 'Rebind one keyboard shortcut. Saves automatically and is undoable from Settings history.',
    properties: {
      action_id: TEXT,
      binding: { ...TEXT, description: 'Such as "Mod+Shift+P"; empty for none.' },
    },
    required: ['action_id', 'binding'],
  },
  {
    name: 'reset_keyboard_shortcut',
    description:
      'Reset one keyboard shortcut to its default binding. Saves automatically and is undoable from Settings history.',
    properties: { action_id: TEXT },
    required: ['action_id'],
  },
] as const satisfies readonly ClientToolSpec[]
