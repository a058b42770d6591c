import { createHighlighterCore, type HighlighterCore, type ThemeRegistration } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'

/** Longer texts aren't highlighted, because they would block the worker for seconds. */
const MAX_TEXT = 1_500_000
const MAX_LINE = 2000
/**
 * Time limit for one line. The first line of a language may take long on a busy computer, and would lose half its colours with
 * less.
 */
const MAX_LINE_MS = 10_000

const languages: Record<string, () => Promise<unknown>> = {
  bash: () => import('shiki/langs/bash.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  docker: () => import('shiki/langs/docker.mjs'),
  go: () => import('shiki/langs/go.mjs'),
  graphql: () => import('shiki/langs/graphql.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  java: () => import('shiki/langs/java.mjs'),
  js: () => import('shiki/langs/javascript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  jsonc: () => import('shiki/langs/jsonc.mjs'),
  jsx: () => import('shiki/langs/jsx.mjs'),
  md: () => import('shiki/langs/markdown.mjs'),
  mdx: () => import('shiki/langs/mdx.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  scss: () => import('shiki/langs/scss.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  toml: () => import('shiki/langs/toml.mjs'),
  ts: () => import('shiki/langs/typescript.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  vue: () => import('shiki/langs/vue.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
}

/** Scopes of the highlighter, grouped by the CSS classes of the style sheet. All others are plain text. */
const ROLES = {
  comment: ['comment', 'punctuation.definition.comment'],
  string: ['string', 'punctuation.definition.string', 'markup.inline.raw', 'markup.fenced_code'],
  constant: ['constant', 'support.constant', 'variable.language', 'keyword.other.unit'],
  keyword: ['keyword', 'storage', 'entity.name.tag', 'markup.heading', 'markup.list punctuation'],
  function: ['entity.name.function', 'support.function', 'meta.function-call.generic'],
  type: [
    'entity.name.type',
    'entity.name.class',
    'entity.other.inherited-class',
    'entity.other.attribute-name',
    'support.type',
    'support.class',
    'markup.underline.link',
  ],
  plain: ['keyword.operator', 'punctuation', 'meta.template.expression', 'string meta.embedded'],
}
type Role = keyof typeof ROLES
const names = Object.keys(ROLES) as Role[]
/** Stands for a role. The highlighter only returns colours, so each role gets a colour of its own. */
const colorOf = (index: number) => `#00000${index + 1}`
const roleOf = new Map(names.map((name, index) => [colorOf(index), name]))
const theme: ThemeRegistration = {
  name: 'roles',
  fg: '#000000',
  bg: '#ffffff',
  settings: names.map((name, index) => ({ scope: ROLES[name], settings: { foreground: colorOf(index) } })),
}

let highlighter: Promise<HighlighterCore> | undefined
const loaded = new Map<string, Promise<void>>()

async function prepare(lang: string): Promise<HighlighterCore> {
  highlighter ??= createHighlighterCore({
    themes: [theme],
    langs: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  })
  const core = await highlighter
  let loading = loaded.get(lang)
  if (!loading) {
    loading = languages[lang]!().then(module => core.loadLanguage(module as never))
    loaded.set(lang, loading)
    loading.catch(() => loaded.delete(lang))
  }
  await loading
  return core
}

const escape = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** The HTML of each line; null if the text can't be highlighted. Rejects if loading the language fails. */
export async function highlightLines(text: string, lang: string | null): Promise<string[] | null> {
  if (!lang || !Object.hasOwn(languages, lang) || text.length > MAX_TEXT) return null
  const core = await prepare(lang)
  try {
    const lines = core.codeToTokensBase(text, {
      lang,
      theme: 'roles',
      tokenizeMaxLineLength: MAX_LINE,
      tokenizeTimeLimit: MAX_LINE_MS,
    })
    return lines.map(tokens => {
      let html = ''
      let open = ''
      for (const { color, content } of tokens) {
        const named = roleOf.get(color?.toLowerCase() ?? '')
        const role = named && named !== 'plain' ? named : ''
        // Tokens with the same role share one element, and white space gets none.
        if (role !== open && content.trim()) {
          if (open) html += '</span>'
          if (role) html += `<span class="code-${role}">`
          open = role
        }
        html += escape(content)
      }
      return open ? `${html}</span>` : html
    })
  } catch {
    return null
  }
}
