// Finds import cycles in the page's store, including imports of types. An area requests the few functions of others that it
// calls, and only `store-slices.ts` knows all of them. Otherwise every file would soon depend on every other.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { root } from './root.mjs'

// Cycles through these files are intended.
const joints = new Set([
  // Sessions, prompts and recovery of a thread call each other.
  'ui/store/ai/ai-context.ts',
])

const sources = readdirSync(join(root, 'ui/store'), { recursive: true })
  .map(name => join('ui/store', name).replaceAll('\\', '/'))
  .filter(path => path.endsWith('.ts') && !path.endsWith('.test.ts'))

/** Static imports only, as dynamic ones don't form a cycle. */
function importsOf(file) {
  const text = readFileSync(join(root, file), 'utf8')
  return Array.from(text.matchAll(/(?:from|import)\s+'([^'\n]+)'/g), ([, name]) => name)
    .map(name =>
      name.startsWith('@/') ? name.replace('@/', 'ui/') : relative(root, join(root, dirname(file), name)),
    )
    .map(path => path.replaceAll('\\', '/'))
    .filter(path => path.startsWith('ui/store/'))
}

/** Returns each cycle once, as a list of its files. */
export function findStoreCircles() {
  const imports = new Map(sources.map(file => [file, joints.has(file) ? [] : importsOf(file)]))
  const circles = []
  const done = new Set()
  function follow(file, way) {
    const place = way.indexOf(file)
    if (place >= 0) circles.push([...way.slice(place), file].join('\n  imports '))
    if (place >= 0 || done.has(file)) return
    for (const next of imports.get(file) ?? []) follow(next, [...way, file])
    done.add(file)
  }
  for (const file of sources) follow(file, [])
  return circles
}
