import { existsSync } from 'node:fs'
import { join } from 'node:path'

const NODE = ['package.json']
const PYTHON = ['pyproject.toml', 'requirements.txt', 'setup.py', 'Pipfile']
const JVM = ['build.gradle', 'build.gradle.kts', 'pom.xml']
/**
 * Names of folders in which tools put build output and caches. People keep data in ignored folders, too, so one of the listed
 * files has to be beside the folder. Null for names that only tools use.
 */
const MADE_FOLDERS = new Map<string, readonly string[] | null>([
  ['node_modules', NODE],
  ['dist', [...NODE, ...PYTHON]],
  ['build', [...NODE, ...PYTHON, ...JVM, 'CMakeLists.txt', 'pubspec.yaml']],
  ['out', NODE],
  ['coverage', NODE],
  ['storybook-static', NODE],
  ['test-results', NODE],
  ['playwright-report', NODE],
  ['target', ['Cargo.toml', 'CACHEDIR.TAG', 'pom.xml', 'build.sbt']],
  ['venv', PYTHON],
  ['.venv', PYTHON],
  ['bin', ['go.mod']],
  ['obj', ['Directory.Build.props']],
  ['vendor', ['composer.json', 'go.mod', 'Gemfile']],
  ...[
    ['__pycache__', '.pytest_cache', '.mypy_cache', '.ruff_cache', '.tox', '.nox'],
    ['.next', '.nuxt', '.output', '.svelte-kit', '.astro', '.angular', '.turbo', '.vite', '.parcel-cache'],
    ['.gradle', '.kotlin', '.dart_tool', '.eggs', '.cache', '.nyc_output', '.sass-cache', '.terraform'],
  ]
    .flat()
    .map(name => [name, null] as const),
])
const MADE_FILES = /^(\.DS_Store|Thumbs\.db|\.(eslint|stylelint|prettier)cache|.*\.(tsbuildinfo|pyc|log))$/

/**
 * Tells if a build or a tool would create this path again, so that nothing is lost when it is deleted. The path is relative to
 * the checkout's root.
 */
export function canBeRebuilt(root: string, path: string): boolean {
  const names = path.split('/').filter(Boolean)
  return (
    MADE_FILES.test(names.at(-1) ?? '') ||
    names.some((name, at) => {
      const marks = MADE_FOLDERS.get(name)
      const folder = join(root, ...names.slice(0, at))
      return marks === null || !!marks?.some(mark => existsSync(join(folder, mark)))
    })
  )
}
