/*
 * Checks that packing scripts, sending them as JSON and unpacking them gives back equal projects,
 * whichever way each field was packed.
 */
import { expect, test } from 'vitest'
import type { ProjectScript } from '../contract/workspace.ts'
import { packProjects, unpackProjects } from './packed-projects.ts'

const script = (name: string, more: Partial<ProjectScript> = {}): ProjectScript => ({
  id: `a-project:node::${name}`,
  label: name,
  command: `npm run ${name}`,
  cwd: '/a-project',
  sourceType: 'node',
  ...more,
})

// The rows aim at the cases where a shared text could go wrong: missing fields, labels that are
// empty or contain the placeholder, and values that aren't texts.
test.each<[string, ProjectScript[]]>([
  ['alike', [script('a'), script('build'), script('npm run')]],
  ['with a text in some alone', [script('a'), script('b', { scriptContent: '' }), script('c')]],
  ['named otherwise than they are called', [script('a', { command: 'make all' }), script('b')]],
  ['without a name, or with a strange one', [script(''), script('\0'), script('$&'), script('__proto__')]],
  ['with a mark in a text of all', [script('a', { cwd: '/\0/a' }), script('b', { cwd: '/\0/a' })]],
  ['with what is no text', [script('a', { sourceName: null as never }), script('b')]],
  ['none', []],
])('unpacked scripts equal the stored ones: %s', (_, scripts) => {
  const group = { id: 'a-project:node:', label: 'A', path: '/a-project', sourceType: 'node', scripts }
  const projects = [{ id: 'a-project', name: 'A', path: '/a-project', scriptGroups: [group] }]
  // The detour through JSON matters, since only what survives it reaches the unpacking side.
  const sent = JSON.stringify(packProjects(projects))
  expect(unpackProjects(JSON.parse(sent))).toEqual(projects)
})
