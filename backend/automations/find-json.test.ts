import { expect, it } from 'vitest'
import { findJson } from './find-json.ts'

it.each([
  ['{"a": 1}', { a: 1 }],
  ['```json\n{"a": "}{"}\n```\nIt follows {name} and [this].', { a: '}{' }],
  ['For {name}: [{"a": [1]}]', [{ a: [1] }]],
  ['Say "no {" {"a": 2} }', { a: 2 }],
  ['{"a": ', undefined],
  ['None.', undefined],
])('%j holds %j', (answer, value) => expect(findJson(answer)).toEqual(value))
