// Folders may only import from the folders listed here, and from themselves.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { root } from './root.mjs'

const below = ['shared', 'ui/model', 'ui/platform', 'ui/settings']
const everything = [
  ...below,
  'ui/store',
  'ui/commands',
  'ui/components',
  'ui/components/Common',
  'ui/pages',
  'ui/plugins',
  'ui/types',
  'ui',
]
const agents = ['shared', 'system', 'backend', 'backend/git', 'backend/ai']
const allowed = {
  shared: [],
  system: [],
  host: ['shared', 'system'],
  backend: [...agents, 'backend/automations', 'backend/tasks', 'backend/pull-requests'],
  // Pull requests use git, not the other way round. Tasks use automations, and both use agents.
  'backend/git': agents,
  'backend/ai': agents,
  'backend/automations': agents,
  'backend/tasks': [...agents, 'backend/automations', 'backend/pull-requests'],
  'backend/pull-requests': [...agents, 'backend/tasks'],
  'ui/model': ['shared'],
  'ui/platform': ['shared'],
  'ui/settings': below,
  'ui/store': below,
  'ui/commands': [...below, 'ui/store'],
  'ui/components': [...below, 'ui/store', 'ui/commands', 'ui/components/Common'],
  'ui/components/Common': [...below, 'ui/store', 'ui/commands'],
  'ui/pages': everything,
  'ui/plugins': everything,
  'ui/types': [],
  ui: everything,
}

const areas = Object.keys(allowed).toSorted((a, b) => b.length - a.length)
const areaOf = path => areas.find(area => path.startsWith(`${area}/`))

export function* sources(folder) {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`
    if (entry.isDirectory()) yield* sources(path)
    else if (/\.(ts|vue)$/.test(entry.name)) yield path
  }
}

export function findWrongImports() {
  const wrong = []
  for (const file of ['shared', 'system', 'host', 'backend', 'ui'].flatMap(folder => [...sources(folder)])) {
    const from = areaOf(file)
    const text = readFileSync(join(root, file), 'utf8')
    for (const [, name] of text.matchAll(/(?:from|import)\s*\(?\s*'([^'\n]+)'/g)) {
      let target
      if (name.startsWith('@shared/')) target = name.replace('@shared/', 'shared/')
      else if (name.startsWith('@system/')) target = name.replace('@system/', 'system/')
      else if (name.startsWith('@/')) target = name.replace('@/', 'ui/')
      else if (name.startsWith('.'))
        target = relative(root, join(root, dirname(file), name)).replaceAll('\\', '/')
      else continue
      if (target === 'package.json') continue
      const to = areaOf(target)
      if (to !== from && !(allowed[from] ?? []).includes(to)) wrong.push(`${file} imports ${target}`)
    }
  }
  return wrong
}
