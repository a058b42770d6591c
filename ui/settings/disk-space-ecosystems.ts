/**
 * Kinds of files that can be deleted to save space, because builds create them again. `rule` explains how they are recognised.
 */
export const diskSpaceEcosystems = [
  { key: 'cargo', label: 'Cargo target', rule: 'target/ next to Cargo.toml or CACHEDIR.TAG' },
  { key: 'node', label: 'node_modules', rule: 'node_modules/ next to package.json' },
  {
    key: 'web',
    label: 'Nuxt / Next / Vite output',
    rule: '.nuxt/ .output/ .next/ dist/ next to package.json',
  },
  {
    key: 'python',
    label: 'Python venv and caches',
    rule: '.venv/ __pycache__/ .pytest_cache/ next to pyproject.toml',
  },
  { key: 'jvm', label: 'Gradle and Maven', rule: 'build/ .gradle/ target/ next to build.gradle or pom.xml' },
  {
    key: 'worktree',
    label: 'Finished worktrees',
    rule: 'Manual cleaning: clean, pushed or merged, finished worktrees',
  },
] as const
