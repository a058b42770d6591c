// Icon names that the page puts together as it runs: the build finds only those that stand whole in the code, and for any
// other the browser would load the whole set, with the first window as much as with the palette.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './root.mjs'

export function listComposedIcons() {
  const set = join(root, 'node_modules', '@iconify-json', 'lucide', 'icons.json')
  const { icons, aliases } = JSON.parse(readFileSync(set, 'utf8'))
  const found = new Set()
  for (const folder of ['ui', 'shared'])
    for (const name of readdirSync(join(root, folder), { recursive: true })) {
      if (!/^(?!.*node_modules).*(?<!\.test)\.(ts|vue)$/.test(name)) continue
      const code = readFileSync(join(root, folder, name), 'utf8')
      for (const [, word] of code.matchAll(/'([a-z][a-z0-9-]*)'/g))
        if (Object.hasOwn(icons, word) || Object.hasOwn(aliases, word)) found.add(`lucide:${word}`)
    }
  return [...found]
}
