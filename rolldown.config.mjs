import { fileURLToPath } from 'node:url'

const shared = fileURLToPath(new URL('./shared', import.meta.url))
const common = { platform: 'node', resolve: { alias: { '@shared': shared } }, checks: { eval: false } }

export default [
  {
    ...common,
    input: 'host/main.ts',
    external: ['ws'],
    output: { file: 'dist/app/main.js', format: 'esm', codeSplitting: false },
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
    external: ['better-sqlite3', '@lydell/node-pty'],
    output: {
      file: 'target/debug/velmora-sidecar',
      format: 'cjs',
      banner: '#!/usr/bin/env node',
      codeSplitting: false,
    },
  },
]
