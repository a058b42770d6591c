// Lists icon names that may be combined at run time. The build only finds complete names in the code; for others the browser
// would load the whole icon set with the first window.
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
