/*
 * Checks that a head written by hand, with folded text, nested fields and a list, is read, and
 * reads the same after being written as JSON.
 */
import { expect, test } from 'vitest'
import { parseFrontMatter, writeFrontMatter } from './front-matter.ts'

test('what people write by hand is read, and is still there once we have written the file', () => {
  const found = parseFrontMatter(`---
name: Reviewer
description: >
  Looks at code.
  note: it is strict
tools:
  edit: off
  read: allow
skills:
  - one
---
Be short.`)!
  expect(found.fields).toEqual({
    name: 'Reviewer',
    description: 'Looks at code. note: it is strict',
    tools: { edit: 'off', read: 'allow' },
    skills: ['one'],
  })
  expect(parseFrontMatter(writeFrontMatter(found))!.fields).toEqual(found.fields)
})
