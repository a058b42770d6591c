/*
 * Describes the two steps that send HTTP requests, as plain data with no request code of its own.
 * Both build their fields with the helpers from `field.ts`, whose rules turn stored values into
 * valid ones. The fields for headers, failure and timeout are shared objects, so a change to one
 * of them affects both steps. Each step writes its result to the variable named in
 * `outputVariable`.
 */
import { defineNodes } from './define-nodes.ts'
import { bare, offCheck, OPTIONAL, output, select, TEMPLATES, text, timeout } from './field.ts'
import { anyText } from './rules.ts'

/**
 * Only a value that isn't text becomes `{}`. An emptied field stays an empty text, as `anyText`
 * keeps every string.
 */
const headers = text('Headers JSON', {
  rule: anyText('{}'),
  rows: 3,
  placeholder: '{ "Authorization": "Bearer {{ token }}" }',
  help: 'JSON object. Values are sent as strings.',
})
const failOnError = offCheck('Fail run on non-2xx')
/**
 * A new step starts with 30000, but a stored step without a timeout gets null from `positive`, as
 * does one with 0.
 */
const timeoutMs = timeout('30000', { fresh: 30000 })
/**
 * Spread into the output fields of both steps. The members in `help` and `parts` are the same six,
 * so change them together.
 */
const answer = {
  help: 'Receives { ok, status, headers, body, json, error }.',
  parts: ['ok', 'status', 'headers', 'body', 'json', 'error'],
}

/**
 * `defineNodes` ties the names in `stored` and `gives` to the keys of `fields`, so a field renamed
 * in one place only doesn't compile.
 */
export const networkNodes = defineNodes({
  httpRequestAction: {
    label: 'HTTP request',
    icon: 'globe',
    description: 'Call an HTTP endpoint and capture status, headers, body, and parsed JSON.',
    fields: {
      method: select('Method', bare('GET', 'POST', 'PUT', 'PATCH', 'DELETE'), { few: true }),
      url: text('URL', {
        placeholder: 'https://api.example.com/items',
        help: TEMPLATES,
        missing: 'HTTP request action has no URL.',
      }),
      headers,
      body: text('Body', {
        hint: OPTIONAL,
        rows: 4,
        placeholder: '{ "name": "{{ name }}" }',
        help: TEMPLATES,
      }),
      failOnError,
      timeoutMs,
      outputVariable: output('response', {
        ...answer,
        missing: 'HTTP request action has no output variable.',
      }),
    },
    stored: ['method', 'url', 'headers', 'body', 'timeoutMs'],
    gives: { outputVariable: 'HTTP response' },
  },
  graphqlRequestAction: {
    label: 'GraphQL request',
    icon: 'network',
    description: 'POST a GraphQL request and capture the structured response.',
    fields: {
      url: text('URL', {
        placeholder: 'https://api.example.com/graphql',
        help: TEMPLATES,
        missing: 'GraphQL request action has no URL.',
      }),
      query: text('Query', {
        rows: 6,
        placeholder: 'query Viewer { viewer { login } }',
        help: 'GraphQL query or mutation. Supports templates.',
        missing: 'GraphQL request action has no query.',
      }),
      variables: text('Variables JSON', {
        rule: anyText('{}'),
        rows: 3,
        placeholder: '{ "id": "{{ itemId }}" }',
        help: 'JSON object. Supports templates.',
      }),
      headers,
      operationName: text('Operation name', { hint: OPTIONAL, empty: null, placeholder: 'Viewer' }),
      failOnError,
      timeoutMs,
      outputVariable: output('gql', {
        ...answer,
        missing: 'GraphQL request action has no output variable.',
      }),
    },
    stored: ['url', 'headers', 'query', 'variables', 'operationName', 'timeoutMs'],
    gives: { outputVariable: 'GraphQL response' },
  },
})
