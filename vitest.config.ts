import { defineConfig, mergeConfig } from 'vitest/config'
import LongestFirst from './tools/longest-first.ts'
import { setUpTestEnvironment } from './tools/test-environment.ts'
import viteConfig from './vite.config.ts'

setUpTestEnvironment()
const root = import.meta.dirname
const alias = { '@shared': `${root}/shared`, '@system': `${root}/system`, '@': `${root}/ui` }
/** Newer versions of Node.js have a `localStorage` of their own, which would replace that of a test's page. */
const OWN_STORAGE_OFF = '--no-experimental-webstorage'
const base = {
  root,
  resolve: { alias },
  test: {
    // These limits only end what hangs. On a busy machine, a test may take ten times as long as alone.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    // Replaces git's settings for all users of the machine. The person's own settings are excluded by the empty home folder.
    env: { GIT_CONFIG_SYSTEM: `${root}/tests/support/person.gitconfig` },
    execArgv: process.allowedNodeEnvironmentFlags.has(OWN_STORAGE_OFF) ? [OWN_STORAGE_OFF] : [],
  },
} as const
/** Compiles Vue files and the kit. Tests of other code start several times as fast without it. */
const page = mergeConfig(viteConfig, base)
const MODELS = '{shared,ui/model}/**/*.test.ts'

export default defineConfig({
  root,
  test: {
    reporters: ['default', './tools/closing-line-reporter.ts'],
    silent: 'passed-only',
    sequence: { sequencer: LongestFirst },
    projects: [
      mergeConfig(base, {
        // Pure functions, whose tests can share one process.
        test: {
          name: 'models',
          environment: 'node',
          include: [MODELS],
          exclude: ['**/*.dom.test.ts'],
          isolate: false,
        },
      }),
      mergeConfig(base, {
        test: { name: 'node', environment: 'node', include: ['{backend,host,system,tools}/**/*.test.ts'] },
      }),
      mergeConfig(page, {
        test: {
          name: 'unit',
          environment: 'node',
          include: ['ui/**/*.test.ts'],
          exclude: ['**/*.dom.test.ts', MODELS],
        },
      }),
      mergeConfig(page, {
        test: {
          name: 'dom',
          environment: 'happy-dom',
          // Takes icons from the bundle instead of a server.
          setupFiles: ['./ui/platform/icons.ts'],
          include: ['ui/**/*.dom.test.ts'],
        },
      }),
      mergeConfig(base, {
        test: {
          name: 'app',
          // Runs after the others, because it starts whole applications.
          sequence: { groupOrder: 1 },
          environment: 'node',
          globalSetup: './tests/support/install-window.ts',
          // `npm run try-agents` only runs the tests with real agents.
          include: [process.env.ORVO_TRY_AGENTS ? 'tests/**/*.try.ts' : 'tests/**/*.test.ts'],
          // Each window keeps two to three processors busy. More windows at once would only make every test slower.
          maxWorkers: '40%',
        },
      }),
    ],
  },
})
