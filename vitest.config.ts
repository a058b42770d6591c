import { defineConfig, mergeConfig } from 'vitest/config'
import LongestFirst from './tools/longest-first.ts'
import viteConfig from './vite.config.ts'

const root = import.meta.dirname
const alias = { '@shared': `${root}/shared`, '@system': `${root}/system`, '@': `${root}/ui` }
const base = {
  root,
  resolve: { alias },
  test: {
    // A busy machine may take its time for what is sure to come.
    testTimeout: 30_000,
    hookTimeout: 90_000,
    expect: { poll: { timeout: 15_000 } },
    // A name that the machine's own configuration gives would hide a test that forgot its author.
    env: { GIT_CONFIG_SYSTEM: '/dev/null' },
  },
} as const
/** The page's own build configuration compiles Vue files and the kit; other code starts several times as fast without it. */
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
        // Pure functions: files can share one process, as none changes what another sees.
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
          // Icons are looked for in the bundle, never on a server.
          setupFiles: ['./ui/platform/icons.ts'],
          include: ['ui/**/*.dom.test.ts'],
        },
      }),
      mergeConfig(base, {
        test: {
          name: 'app',
          // Runs after the others: it starts whole applications.
          sequence: { groupOrder: 1 },
          environment: 'node',
          // `npm run try-agents` runs real agents, and nothing else.
          globalSetup: './tests/support/install-window.ts',
          include: [process.env.ORVO_TRY_AGENTS ? 'tests/**/*.try.ts' : 'tests/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
          // Five of eight processors: a window has several processes, and keys are typed at a person's pace.
          maxWorkers: '60%',
          // The last lines of a run name each test that needed it.
          retry: process.env.CI ? 1 : 0,
        },
      }),
    ],
  },
})
