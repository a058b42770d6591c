/*
 * Describes the steps that work with stored documents and with key/value entries. In both,
 * `operation` decides which fields are shown and what the checks demand. JSON is kept as text, and
 * the rules here don't parse it. The check for the output variable comes last in each step, after
 * those of the fields it depends on.
 */
import { defineNodes, isBlank, lacks } from './define-nodes.ts'
import { is, isNot, number, OPTIONAL, options, output, select, TEMPLATES, text } from './field.ts'
import { anyText, clamped } from './rules.ts'

/**
 * `more` is spread last, so a caller can still replace the `{}` rule.
 */
const json = (label: string, more: Parameters<typeof text>[1] = {}) =>
  text(label, { rule: anyText('{}'), ...more })

/**
 * The `rule` passed to `limit` replaces the one that `number` would build from `fallback`. A
 * missing limit therefore becomes 100 and not 1, while 0 becomes 1 and 5000 becomes 1000. In the
 * key/value step, a missing value becomes the text `null`, which is valid JSON.
 */
export const storageNodes = defineNodes({
  userDatabaseAction: {
    label: 'User database',
    icon: 'database',
    description: 'Select, insert, update, or delete app-managed JSON documents.',
    fields: {
      operation: select(
        'Operation',
        options({ select: 'Select', insert: 'Insert', update: 'Update', delete: 'Delete' }),
        { few: true },
      ),
      collection: text('Collection', {
        placeholder: 'users',
        help: TEMPLATES,
        missing: 'User-database action has no collection.',
      }),
      filter: json('Filter JSON', {
        rows: 3,
        placeholder: '{ "email": "{{ email }}" }',
        // The hint follows the check below, which rejects a delete with an empty filter. An insert
        // doesn't read the filter at all, as `read` tells.
        help: ({ operation }) =>
          operation === 'delete'
            ? 'Required: a delete without a filter is refused.'
            : 'Exact-match object with dotted-path support.',
        read: isNot('operation', 'insert'),
      }),
      document: json('Document JSON', {
        rows: 4,
        placeholder: '{ "name": "Ada" }',
        shown: is('operation', 'insert'),
      }),
      patch: json('Patch JSON', {
        rows: 4,
        placeholder: '{ "active": true }',
        shown: is('operation', 'update'),
      }),
      limit: number('Limit', { min: 1, max: 1000, fallback: 1, rule: clamped(100, 1, 1000) }),
      outputVariable: output('docs'),
    },
    gives: { outputVariable: 'User database result' },
    checks: [
      {
        field: 'filter',
        message: 'A delete needs a filter naming at least one field (a filter is required).',
        // The rule fills a missing filter with `{}`, so looking for blank text alone would let a
        // new delete step pass. The pattern also matches `{ }` with spaces or line breaks, while
        // `{ "id": 1 }` passes. `isBlank` runs first and is true for anything but text, which
        // makes the cast valid.
        fails: ({ filter, operation }) =>
          operation === 'delete' && (isBlank(filter) || /^\s*\{\s*\}\s*$/.test(filter as string)),
      },
      lacks('outputVariable', 'User-database action has no output variable.'),
    ],
  },
  kvStorageAction: {
    label: 'KV storage',
    icon: 'key-square',
    description: 'Get, set, delete, or list app-managed key/value entries.',
    fields: {
      operation: select('Operation', options({ get: 'Get', set: 'Set', delete: 'Delete', list: 'List' }), {
        few: true,
      }),
      prefix: text('Prefix', {
        hint: OPTIONAL,
        placeholder: 'profile:',
        help: TEMPLATES,
        shown: is('operation', 'list'),
      }),
      key: text('Key', {
        placeholder: 'profile:current',
        help: TEMPLATES,
        shown: isNot('operation', 'list'),
      }),
      value: text('Value JSON', {
        rule: anyText('null'),
        rows: 4,
        placeholder: '{ "theme": "dark" }',
        help: 'Supports templates.',
        shown: is('operation', 'set'),
      }),
      outputVariable: output('storedValue'),
    },
    stored: ['operation', 'key', 'prefix'],
    gives: { outputVariable: 'KV storage result' },
    checks: [
      {
        field: 'key',
        message: 'KV-storage action has no key.',
        // Listing goes by `prefix`, which may be empty, so the other three operations alone need a
        // key.
        fails: ({ key, operation }) => operation !== 'list' && isBlank(key),
      },
      lacks('outputVariable', 'KV-storage action has no output variable.'),
    ],
  },
})
