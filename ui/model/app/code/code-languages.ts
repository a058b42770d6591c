/** The highlighter's language for file extensions and for the language names in Markdown. */
const LANGUAGES: Record<string, string> = {
  ts: 'ts',
  tsx: 'tsx',
  js: 'js',
  jsx: 'jsx',
  mjs: 'js',
  cjs: 'js',
  vue: 'vue',
  json: 'json',
  jsonc: 'jsonc',
  md: 'md',
  mdx: 'mdx',
  rs: 'rust',
  toml: 'toml',
  yml: 'yaml',
  yaml: 'yaml',
  html: 'html',
  css: 'css',
  scss: 'scss',
  sh: 'bash',
  bash: 'bash',
  py: 'python',
  go: 'go',
  java: 'java',
  sql: 'sql',
  graphql: 'graphql',
  gql: 'graphql',
  dockerfile: 'docker',
  typescript: 'ts',
  javascript: 'js',
  python: 'python',
  rust: 'rust',
  shell: 'bash',
  zsh: 'bash',
}

/** The highlighter's language for a name in Markdown; null for plain text. */
export function languageForName(name: string): string | null {
  const key = name.toLowerCase()
  return Object.hasOwn(LANGUAGES, key) ? LANGUAGES[key]! : null
}

/** The highlighter's language for a file; null for plain text. */
export function languageForPath(path: string): string | null {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  if (name === 'dockerfile') return 'docker'
  const dot = name.lastIndexOf('.')
  return dot < 0 ? null : languageForName(name.slice(dot + 1))
}
