import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import ui from '@nuxt/ui/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'
import { listComposedIcons } from './tools/composed-icons.mjs'
import { uiTheme } from './ui/plugins/ui-theme.ts'

/** The bundler's module names have forward slashes on Windows, too. */
const path = (name: string) => fileURLToPath(new URL(name, import.meta.url)).replaceAll('\\', '/')

/** Our replacements for components of the UI library ("kit"), by the library's name for them. */
const replacements: Record<string, string> = {
  UAlert: path('./ui/components/Common/Kit/UAlert.ts'),
  UCheckbox: path('./ui/components/Common/Kit/UCheckbox.vue'),
  UContextMenu: path('./ui/components/Common/Kit/ContextMenuTouchSwitch.vue'),
  UDropdownMenu: path('./ui/components/Common/Kit/UDropdownMenu.ts'),
  UIcon: path('./ui/components/Common/Kit/UIcon.ts'),
  UInput: path('./ui/components/Common/Kit/UInput.ts'),
  UModal: path('./ui/components/Common/Kit/UModal.ts'),
  USelectMenu: path('./ui/components/Common/Kit/USelectMenu.ts'),
  UTooltip: path('./ui/components/Common/Kit/UTooltip.ts'),
}
const NO_PLUGIN = '\0no-plugin'
/**
 * Inner files of the kit that ours replace, by the end of the importing file's name and the imported one. Icons and looks are most
 * of what the kit's own components take their time for.
 */
const swaps: Record<string, string> = {
  '/plugins/icons.js': path('./ui/platform/icons.ts'),
  '/plugins/colors.js': path('./ui/plugins/kit-colors.ts'),
  '/plugins/head.js': NO_PLUGIN,
  '/Icon.vue': replacements.UIcon!,
  '/components/Button.vue ./Link.vue': path('./ui/components/Common/Kit/ButtonLink.ts'),
  ' ./Toast.vue': path('./ui/components/Common/Kit/UToast.ts'),
  '/utils/tv': path('./ui/platform/kit-styles.ts'),
}
const unused = new Set(Object.keys(swaps))
const partsOfTheKit: Plugin = {
  name: 'parts-of-the-kit',
  enforce: 'pre',
  resolveId(id, importer) {
    const names = `${importer} ${id}`
    const end = names.includes('/@nuxt/ui/') && Object.keys(swaps).find(name => names.endsWith(name))
    if (!end) return null
    unused.delete(end)
    return swaps[end]
  },
  load: id => (id === NO_PLUGIN ? 'export default { install() {} }' : null),
  generateBundle() {
    if (unused.size) this.error(`The kit no longer imports what these replace: ${[...unused].join(', ')}`)
  },
}

/**
 * The kit renders each toast 60 times a second to update its remaining time, which uses a fifth of a core. Five times a second
 * are enough, as the progress line moves evenly in between.
 */
const calmToasts: Plugin = {
  name: 'calm-toasts',
  transform: {
    filter: { id: /reka-ui\/dist\/Toast\/ToastRootImpl\.js/ },
    handler(code) {
      if (!code.includes('{ fpsLimit: 60 }')) this.error('Toasts no longer say how often they are rendered.')
      return code.replaceAll('useRafFn', 'useIntervalFn').replace('{ fpsLimit: 60 }', '200')
    },
  },
}

/**
 * Runs each of the first files as soon as it is loaded, while those that import it are still being compiled. The style sheet
 * comes first, because scripts wait for it.
 */
const runFilesEarly: Plugin = {
  name: 'run-files-early',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(html) {
      const entry = /^.*<script type="module".*\n/m.exec(html)?.[0] ?? ''
      const early = [...html.matchAll(/^.*<link rel="modulepreload".*\n/gm)].map(([line]) => line)
      const rest = [...early, entry].reduce((text, line) => text.replace(line, ''), html)
      const scripts = early.map(line =>
        line
          .replace('<link rel="modulepreload"', '<script type="module"')
          .replace('href=', 'src=')
          .replace('>', '></script>'),
      )
      return rest.replace(/^ *<\/head>/m, end => [...scripts, entry, end].join(''))
    },
  },
}

/** Removes the size and attributes that nearly all icons have in common; `ui/platform/icons.ts` restores them. */
const packIcons: Plugin = {
  name: 'pack-icons',
  transform: {
    filter: { id: /virtual:nuxt-ui-icons/ },
    handler: code =>
      code
        .replaceAll(
          /fill=(\\*")none\1 stroke=\1currentColor\1 stroke-linecap=\1round\1 stroke-linejoin=\1round\1 stroke-width=\1(?:2)\1/g,
          '~',
        )
        .replaceAll(/(\\*")width\1:24,\1height\1:24,\1body\1:/g, '$1usual$1:')
        // Double quotes would be escaped, which takes three characters for each.
        .replaceAll(/=(\\+")([^"\\]*)\1/g, "='$2'"),
  },
}

const MIXES_COLORS = '@supports (color:color-mix(in lab, red, red)){'
/** Removes some 200 checks for a CSS feature that our browsers have. */
const unwrapColors: Plugin = {
  name: 'unwrap-colors',
  apply: 'build',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      for (const file of Object.values(bundle)) {
        if (file.type !== 'asset' || !file.fileName.endsWith('.css')) continue
        const [first = '', ...others] = String(file.source).split(MIXES_COLORS)
        file.source = others.reduce((css, part) => {
          let [depth, end] = [1, 0]
          for (; depth && end < part.length; end++) depth += { '{': 1, '}': -1 }[part[end]!] ?? 0
          return css + part.slice(0, end - 1) + part.slice(end)
        }, first)
      }
    },
  },
}

const MAX_FIRST_BYTES = 1_800_000
/** Fails if an import brings the code of a feature into the first window, which should load it with its first pane. */
const limitFirstWindow: Plugin = {
  name: 'limit-first-window',
  apply: 'build',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const html = bundle['index.html']
      const page = html?.type === 'asset' ? String(html.source) : ''
      const names = new Set([...page.matchAll(/assets\/[^"]+/g)].map(([name]) => name))
      const sizeOf = (name: string) => {
        const file = bundle[name]
        return Buffer.byteLength(file?.type === 'chunk' ? file.code : (file?.source ?? ''))
      }
      const total = [...names].reduce((sum, name) => sum + sizeOf(name), 0)
      if (total > MAX_FIRST_BYTES)
        this.error(
          `The first window has ${(total / 1e6).toFixed(2)} MB, more than ${MAX_FIRST_BYTES / 1e6}. Load what it doesn't show later; for the store see ui/store/late-area.ts.`,
        )
    },
  },
}
/** Names all parts of the page for phones, which load them while they have a network. Workers load their own. */
const listParts: Plugin = {
  name: 'list-parts',
  apply: 'build',
  generateBundle(_, bundle) {
    const parts = Object.values(bundle).flatMap(({ fileName, type }) => (type === 'chunk' ? fileName : []))
    this.emitFile({ type: 'asset', fileName: 'parts.json', source: JSON.stringify(parts) })
  },
}
/** The build only lists the licences of packages with code, so the font's is added here. */
const fontLicense: Plugin = {
  name: 'font-license',
  apply: 'build',
  generateBundle() {
    const source = readFileSync(path('./node_modules/@fontsource/jetbrains-mono/LICENSE'), 'utf8')
    this.emitFile({ type: 'asset', fileName: 'licenses/jetbrains-mono.txt', source })
  },
}

export default defineConfig({
  root: path('./ui'),
  cacheDir: path('./node_modules/.vite'),
  resolve: { alias: { '@shared': path('./shared'), '@': path('./ui') } },
  build: {
    outDir: path('./dist/app/.output/public'),
    emptyOutDir: true,
    cssCodeSplit: false,
    target: 'chrome130',
    license: { fileName: 'licenses/packages.md' },
    chunkSizeWarningLimit: 4000,
    // Code needed at every start is split into several files, because the browser parses each in a thread of its own.
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            {
              name: 'framework',
              test: /node_modules[\\/](@?vue|@vueuse|tailwind-merge|tailwind-variants)[\\/]|virtual:nuxt-ui-icons/,
              tags: ['$initial'],
              priority: 3,
            },
            { name: 'kit', test: /node_modules|virtual:nuxt-ui/, tags: ['$initial'], priority: 2 },
            {
              name: 'model',
              test: /[\\/](shared|ui[\\/](model|platform|settings))[\\/]/,
              tags: ['$initial'],
              priority: 1,
            },
            { name: 'store', test: /[\\/]ui[\\/]store[\\/]/, tags: ['$initial'], priority: 1 },
            { name: 'commands', test: /[\\/]ui[\\/]commands[\\/]/, tags: ['$initial'], priority: 1 },
            { name: 'shell', tags: ['$initial'] },
            // Code needed by many panes and dialogs. Dozens of small files would delay the first frame with panes.
            {
              name: 'controls',
              test: /node_modules[\\/](@nuxt[\\/]ui|reka-ui)[\\/]|virtual:nuxt-ui/,
              minShareCount: 6,
            },
            { name: 'parts', test: /[\\/](shared|ui)[\\/]/, minShareCount: 6, maxModuleSize: 30_000 },
          ],
        },
      },
    },
  },
  worker: { format: 'es' },
  // The page's content security policy allows only the shell server's WebSocket, which forwards to this server.
  server: { host: '127.0.0.1', hmr: { protocol: 'ws', host: 'orvo-shell.localhost', clientPort: 80 } },
  plugins: [
    partsOfTheKit,
    calmToasts,
    runFilesEarly,
    packIcons,
    unwrapColors,
    limitFirstWindow,
    fontLicense,
    listParts,
    vue(),
    ui({
      ui: uiTheme,
      // Not needed for two separate pages (main.ts).
      router: false,
      // Includes only the styles of used components.
      experimental: { componentDetection: true },
      icon: {
        clientBundle: {
          scan: { globInclude: ['**/*.{vue,ts}'] },
          icons: listComposedIcons(),
          sizeLimitKb: 0,
        },
      },
      dts: false,
      autoImport: false,
      // The colour scheme comes from the settings; the kit would apply the system's.
      colorMode: false,
      components: { dirs: [], dts: false, resolvers: [name => replacements[name]] },
    }),
  ],
})
