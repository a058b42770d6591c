import { defineConfig, mergeConfig } from 'vitest/config'
import viteConfig from './vite.config.ts'

const root = import.meta.dirname

export default mergeConfig(
  viteConfig,
  defineConfig({
    root,
    resolve: { alias: { '@system': `${root}/system` } },
    test: {
      // A busy machine may take its time for what is sure to come.
      testTimeout: 30_000,
      hookTimeout: 90_000,
      expect: { poll: { timeout: 15_000 } },
      reporters: ['default', './tools/closing-line-reporter.ts'],
      projects: [
        {
          extends: true,
          test: {
            name: 'unit',
            environment: 'node',
            include: ['{shared,system,host,backend,ui,tools}/**/*.test.ts'],
            exclude: ['**/*.dom.test.ts'],
          },
        },
        {
          extends: true,
          test: {
            name: 'dom',
            environment: 'happy-dom',
            // Icons are looked for in the bundle, never on a server.
            setupFiles: ['./ui/platform/icons.ts'],
            include: ['ui/**/*.dom.test.ts'],
          },
        },
        {
          extends: true,
          test: {
            name: 'app',
            // Runs after the others: it starts whole applications.
            sequence: { groupOrder: 1 },
            environment: 'node',
            // `npm run try-agents` runs real agents, and nothing else.
            include: [process.env.ORVO_TRY_AGENTS ? 'tests/**/*.try.ts' : 'tests/**/*.test.ts'],
            testTimeout: 120_000,
            hookTimeout: 120_000,
            expect: { poll: { timeout: 30_000 } },
            maxWorkers: 3,
            // The last lines of a run name each test that needed it.
            retry: process.env.CI ? 1 : 0,
          },
        },
      ],
    },
  }),
)
