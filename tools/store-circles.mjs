// In the page's store no circle of imports may arise, types included: an area asks for the few operations of others that
// it calls, and only `store-slices.ts` knows them all. Otherwise every file soon depends on every other.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { root } from './root.mjs'

// Whose files know each other through one file by design. Circles that lead through it are left alone.
const joints = new Set([
  // Sessions, prompts and recovery of a thread call each other.
  'ui/store/ai/ai-context.ts',
])

const sources = readdirSync(join(root, 'ui/store'), { recursive: true })
  .map(name => join('ui/store', name).replaceAll('\\', '/'))
  .filter(path => path.endsWith('.ts') && !path.endsWith('.test.ts'))

/** Without what is fetched only when it is needed: that breaks a circle. */
function importsOf(file) {
  const text = readFileSync(join(root, file), 'utf8')
  return Array.from(text.matchAll(/(?:from|import)\s+'([^'\n]+)'/g), ([, name]) => name)
    .map(name =>
      name.startsWith('@/') ? name.replace('@/', 'ui/') : relative(root, join(root, dirname(file), name)),
    )
    .map(path => path.replaceAll('\\', '/'))
    .filter(path => path.startsWith('ui/store/'))
}

/** Each circle once, as the way that leads around it. */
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
