import { execFile } from 'node:child_process'

interface Question {
  program: string
  args: string[]
  read: (answer: string) => string | null
}

const toHex = (parts: number[]) =>
  `#${parts.map(part => Math.round(part).toString(16).padStart(2, '0')).join('')}`

/** Reads the colour that a Linux desktop reports: red, green and blue, each from 0 to 1. With other values, no colour is set. */
export function readPortalColor(answer: string): string | null {
  const parts = [...answer.matchAll(/-?\d+(?:\.\d+)?(?:e-?\d+)?/g)].map(([number]) => Number(number))
  return parts.length === 3 && parts.every(part => part >= 0 && part <= 1)
    ? toHex(parts.map(part => part * 255))
    : null
}

/** Reads the colour that Windows has stored: opacity, blue, green and red, in this order. */
export function readRegistryColor(answer: string): string | null {
  const value = /0x([0-9a-f]{1,8})\s*$/i.exec(answer.trim())?.[1]?.padStart(8, '0').toLowerCase()
  return value ? `#${value.slice(6)}${value.slice(4, 6)}${value.slice(2, 4)}` : null
}

/** Colours of macOS. It stores the chosen one as a number. */
const MAC_COLORS: Record<string, string> = {
  '-1': '#8c8c8c',
  '0': '#ff5257',
  '1': '#f7821b',
  '2': '#ffc600',
  '3': '#62ba46',
  '4': '#007aff',
  '5': '#a550a7',
  '6': '#f74f9e',
}

const QUESTIONS: Partial<Record<NodeJS.Platform, Question>> = {
  win32: {
    program: 'reg',
    args: ['query', 'HKCU\\Software\\Microsoft\\Windows\\DWM', '/v', 'AccentColor'],
    read: readRegistryColor,
  },
  linux: {
    program: 'gdbus',
    args: (
      'call --session --timeout 1 --dest org.freedesktop.portal.Desktop ' +
      '--object-path /org/freedesktop/portal/desktop --method org.freedesktop.portal.Settings.Read ' +
      'org.freedesktop.appearance accent-color'
    ).split(' '),
    read: readPortalColor,
  },
  darwin: {
    program: 'defaults',
    args: ['read', '-g', 'AppleAccentColor'],
    read: answer => MAC_COLORS[answer.trim()] ?? null,
  },
}

/** Returns the accent colour that the person has chosen for their desktop. Null if it isn't known. */
export function getSystemAccentColor(): Promise<string | null> {
  const question = QUESTIONS[process.platform]
  if (!question) return Promise.resolve(null)
  const { program, args, read } = question
  return new Promise(done => {
    execFile(program, args, { timeout: 1500 }, (error, answer) => done(error ? null : read(answer)))
  })
}
