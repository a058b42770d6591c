import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { ISOLATED_ORIGIN } from '../app-identity.ts'

type Tree = { [name: string]: unknown }

const PREFERENCES: Tree = {
  // Orvo's pages aren't the person's web: no bubble asks whether to keep a password.
  credentials_enable_service: false,
  // Preconnecting obeys no content security policy: an extension without network rights sends data out in host names.
  net: { network_prediction_options: 2 },
  profile: {
    password_manager_enabled: false,
    // Only with this permission does the browser leave out its title bar. It has to be there before the window is.
    content_settings: {
      exceptions: { window_placement: { [`${ISOLATED_ORIGIN}/,*`]: { setting: 1 } } },
    },
  },
}

const THEME = 'OrvoDark'
/** What the window shows before there is a page; without it the toolkit's light grey. */
const THEME_CSS = `@import url("resource:///org/gtk/libgtk/theme/Adwaita/gtk-contained-dark.css");
window, .background { background-color: #18181b; }
`
/** Else the browser paints window buttons over our page. */
const TOOLKIT_SETTINGS = `[Settings]
gtk-decoration-layout=:
`

const isTree = (value: unknown): value is Tree =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Puts the wanted values into the tree; false when all of them are there. */
export function mergeInto(tree: Tree, wanted: Tree): boolean {
  let changed = false
  for (const [name, value] of Object.entries(wanted)) {
    if (isTree(value)) {
      const inner = isTree(tree[name]) ? tree[name] : (tree[name] = {})
      if (mergeInto(inner, value)) changed = true
    } else if (tree[name] !== value) {
      tree[name] = value
      changed = true
    }
  }
  return changed
}

const read = (file: string): string | null => (existsSync(file) ? readFileSync(file, 'utf8') : null)
/** What is there already needs no room on a full disk. */
function write(file: string, text: string): void {
  if (read(file) === text) return
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  writeFileSync(`${file}.new`, text, { mode: 0o600 })
  renameSync(`${file}.new`, file)
}

function writePreferences(file: string): void {
  let preferences: Tree = {}
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
    if (isTree(stored)) preferences = stored
  } catch {
    // The first start, or a file that the browser would throw away too.
  }
  if (mergeInto(preferences, PREFERENCES)) write(file, JSON.stringify(preferences))
}

/**
 * The browser reads paths by the locale's letters. Where that isn't UTF-8, or was never generated, an umlaut in the profile's
 * path keeps it from ever installing our page.
 */
function findLocale(folder: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const isAscii = Buffer.byteLength(folder) === folder.length
  if (isAscii || spawnSync('locale', ['charmap'], { encoding: 'utf8' }).stdout?.trim() === 'UTF-8') return {}
  // The browser's own language stays that of the person.
  const language = env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG
  return { LC_ALL: 'C.UTF-8', LANGUAGE: language }
}

/**
 * Lays out the profile as our windows need it, while no browser runs with it, and gives the browser's environment. What it
 * installs for the person stays apart from their own menu, but it still finds their fonts.
 */
export function prepareProfile(userDataDir: string, { dark }: { dark: boolean }): NodeJS.ProcessEnv {
  writePreferences(join(userDataDir, 'Default', 'Preferences'))
  const data = join(userDataDir, 'xdg-data')
  mkdirSync(data, { recursive: true })
  const { env } = process
  const fonts = join(env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'fonts')
  if (existsSync(fonts) && !existsSync(join(data, 'fonts'))) symlinkSync(fonts, join(data, 'fonts'))
  if (process.platform !== 'linux') return { ...env, XDG_DATA_HOME: data }

  const config = join(userDataDir, 'xdg-config')
  write(join(config, 'gtk-3.0', 'settings.ini'), TOOLKIT_SETTINGS)
  write(join(data, 'themes', THEME, 'gtk-3.0', 'gtk.css'), THEME_CSS)
  return {
    ...env,
    ...findLocale(userDataDir, env),
    XDG_DATA_HOME: data,
    XDG_CONFIG_DIRS: `${config}:${env.XDG_CONFIG_DIRS || '/etc/xdg'}`,
    ...(dark && { GTK_THEME: THEME }),
  }
}
