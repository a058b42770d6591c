import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const folder = name => fileURLToPath(new URL(`./${name}`, import.meta.url))
const git = (...args) => spawnSync('git', args, { encoding: 'utf8' }).stdout?.trim() ?? ''
/** The web address of the repository from which this clone was made. The remote's own may contain a password. */
function homepage() {
  const remote = git('remote', 'get-url', 'origin').replace(/^(?:[^@/]+@)?([\w.-]{2,}):(?!\/)/, 'ssh://$1/')
  if (!URL.canParse(remote)) return undefined
  const { host, hostname, pathname, protocol } = new URL(remote)
  const place = { 'https:': `https://${host}`, 'http:': `http://${host}`, 'ssh:': `https://${hostname}` }[
    protocol
  ]
  return place && place + pathname.replace(/(\.git)?\/*$/, '')
}
/** Facts about the build. Only a release has a channel and an address for updates. */
function stamps() {
  const { ORVO_CHANNEL: channel, ORVO_UPDATE_URL: updateUrl } = process.env
  const commit = git('rev-parse', '--short', 'HEAD')
  const all = { commit, buildDate: new Date().toISOString(), channel, updateUrl, homepage: homepage() }
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value))
}

/** `import text from './script.js?raw'` imports a script as text, to run it unchanged in web pages. */
const rawText = {
  name: 'raw-text',
  resolveId: (id, importer) => (id.endsWith('?raw') && importer ? resolve(dirname(importer), id) : null),
  load: id =>
    id.endsWith('?raw')
      ? `export default ${JSON.stringify(readFileSync(id.slice(0, -'?raw'.length), 'utf8'))}`
      : null,
}

/** A single character beyond ASCII would double the script's size in the memory of each backend process. */
const onlyAscii = {
  name: 'only-ascii',
  generateBundle(_, bundle) {
    const escape = unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`
    for (const file of Object.values(bundle)) file.code = file.code.replaceAll(/[^\0-\x7f]/g, escape)
  },
}

const common = {
  platform: 'node',
  resolve: { alias: { '@shared': folder('shared'), '@system': folder('system') } },
  checks: { eval: false },
}

export default [
  {
    ...common,
    input: 'host/main.ts',
    plugins: [rawText],
    external: ['better-sqlite3', 'ws'],
    transform: { define: { BUILD_STAMPS: JSON.stringify(stamps()) } },
    // CommonJS starts faster than modules.
    output: { dir: 'dist/app', format: 'cjs', chunkFileNames: '[name].js' },
  },
  {
    ...common,
    platform: 'browser',
    input: 'host/page-bridge-entry.ts',
    output: { file: 'dist/app/page-bridge.js', format: 'iife', codeSplitting: false },
  },
  {
    ...common,
    input: 'backend/main.ts',
    plugins: [onlyAscii],
    external: [
      'better-sqlite3',
      '@lydell/node-pty',
      '@pydantic/genai-prices',
      'jschardet',
      'iconv-lite',
      'quickjs-emscripten-core',
      '@jitl/quickjs-wasmfile-release-sync',
      'undici',
      // Optional native modules that make web sockets faster.
      'bufferutil',
      'utf-8-validate',
    ],
    output: {
      file: 'target/debug/backend.js',
      format: 'cjs',
      codeSplitting: false,
      // `import()` doesn't work in a script that runs from V8's code cache.
      dynamicImportInCjs: false,
    },
  },
  // Comes last, because a development build restarts the backend when this file changes.
  {
    ...common,
    input: 'backend/start-compiled.ts',
    output: { file: 'target/debug/velmora-sidecar', format: 'cjs', banner: '#!/usr/bin/env node' },
  },
]
