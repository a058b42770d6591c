// Generates the types of the UI library's global components. Run this after updating the library.
import { readdirSync, writeFileSync } from 'node:fs'
import { root } from './root.mjs'

const names = readdirSync(`${root}node_modules/@nuxt/ui/dist/runtime/components`)
  .filter(name => name.endsWith('.vue'))
  .map(name => name.replace('.vue', ''))
const lines = names.map(
  name => `    U${name}: (typeof import('@nuxt/ui/runtime/components/${name}.vue'))['default']`,
)
writeFileSync(
  `${root}ui/types/nuxt-ui.d.ts`,
  `// Made by tools/list-kit-components.mjs.
declare module 'vue' {
  export interface GlobalComponents {
${lines.join('\n')}
    RouterView: (typeof import('vue-router'))['RouterView']
    RouterLink: (typeof import('vue-router'))['RouterLink']
  }
}

export {}
`,
)
