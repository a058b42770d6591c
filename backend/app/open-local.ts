import { access } from 'node:fs/promises'
import { basename, isAbsolute } from 'node:path'
import { KnownError } from '@shared/errors.ts'
import { launch, openBySystem, viewerOf } from '@system/opening.ts'
import { expandHome } from '@system/places.ts'
import { findInApplications, findProgram } from '@system/programs.ts'
import type { Backend, Handlers } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'

interface Place {
  path: string
  line: number | null
  column: number | null
}

const withColons = ({ path, line, column }: Place) => [path, line, line && column].filter(Boolean).join(':')
const goTo = (place: Place) => ['--goto', withColons(place)]
const atLine = ({ path, line }: Place) => (line ? ['--line', String(line), path] : [path])
const colons = (place: Place) => [withColons(place)]

/**
 * For each editor, the arguments with which it opens a file at a line. If the person has chosen "auto", the editors are tried in
 * this order.
 */
const EDITORS: Readonly<Record<string, (place: Place) => string[]>> = {
  code: goTo,
  'code-insiders': goTo,
  codium: goTo,
  cursor: goTo,
  zed: colons,
  idea: atLine,
  webstorm: atLine,
  phpstorm: atLine,
  pycharm: atLine,
  rubymine: atLine,
  clion: atLine,
  goland: atLine,
  rider: atLine,
  sublime: colons,
}
const CHOOSE_EDITOR = 'Choose one in the terminal settings, under "File links open with".'
const PROGRAMS: Readonly<Record<string, string>> = { sublime: 'subl' }

/** The name of each editor's application on macOS, or how it begins, and where its command is within the application. */
const IN_APPLICATIONS: Readonly<Record<string, [name: string, program: string]>> = {
  code: ['Visual Studio Code', 'Resources/app/bin/code'],
  'code-insiders': ['Visual Studio Code - Insiders', 'Resources/app/bin/code'],
  codium: ['VSCodium', 'Resources/app/bin/codium'],
  cursor: ['Cursor', 'Resources/app/bin/cursor'],
  zed: ['Zed', 'MacOS/cli'],
  idea: ['IntelliJ IDEA', 'MacOS/idea'],
  webstorm: ['WebStorm', 'MacOS/webstorm'],
  phpstorm: ['PhpStorm', 'MacOS/phpstorm'],
  pycharm: ['PyCharm', 'MacOS/pycharm'],
  rubymine: ['RubyMine', 'MacOS/rubymine'],
  clion: ['CLion', 'MacOS/clion'],
  goland: ['GoLand', 'MacOS/goland'],
  rider: ['Rider', 'MacOS/rider'],
  sublime: ['Sublime Text', 'SharedSupport/bin/subl'],
}
/** Finds the command of an editor. On macOS, most people have only its application, and no command in `PATH`. */
function findEditor(id: string): string | null {
  const found = findProgram(PROGRAMS[id] ?? id)
  const [name, program] = IN_APPLICATIONS[id] ?? []
  return found ?? (name && program ? findInApplications(name, program) : null)
}

async function resolveExisting(path: string): Promise<string> {
  const full = expandHome(path)
  if (!isAbsolute(full)) throw new Error(`This isn't a full path: ${path}`)
  await access(full).catch(() => {
    throw new Error(`${path} doesn't exist.`)
  })
  return full
}
async function openWithSystem(target: string, opener?: [string, ...string[]] | null): Promise<void> {
  if (opener === null || !(await openBySystem(target, opener)))
    throw new Error(`No program was found that opens ${target}.`)
}
const showWithSystem = async (path: string) => openWithSystem(path, await viewerOf(path))

export function createOpenHandlers(backend: Backend): Handlers {
  return {
    async open_in_editor({ request }) {
      const place = { ...request, path: await resolveExisting(request.path) }
      const choice = String(readSettings(backend.database.documents).terminalLinkEditor ?? 'auto')
      const wanted = choice === 'auto' ? Object.keys(EDITORS) : [choice]
      for (const id of wanted) {
        const program = EDITORS[id] && findEditor(id)
        if (program) {
          await launch(program, EDITORS[id]!(place))
          return null
        }
      }
      if (choice !== 'auto' && choice !== 'defaultApp')
        throw new KnownError(`The editor "${choice}" was not found. ${CHOOSE_EDITOR}`, 'noEditor')
      await showWithSystem(place.path).catch(() => {
        const name = basename(place.path)
        throw new KnownError(`No editor was found for ${name}. ${CHOOSE_EDITOR}`, 'noEditor')
      })
      return null
    },
    async open_url({ url }) {
      await openWithSystem(new URL(url).href)
      return null
    },
    async open_path({ path }) {
      await showWithSystem(await resolveExisting(path))
      return null
    },
  }
}
