/*
 * Checks how button layouts are counted and how a string is found in binary XSETTINGS data. The
 * data is built by hand in both byte orders, so the parser has to follow the order that the first
 * byte announces.
 */
import { expect, test } from 'vitest'
import { countButtons, readDesktopSetting } from './desktop-settings.ts'

test.each([
  ['menu:minimize,maximize,close', { start: 0, end: 3 }],
  ['close,minimize:', { start: 2, end: 0 }],
  ['appmenu:close', { start: 0, end: 1 }],
  [':', { start: 0, end: 0 }],
  ['', { start: 0, end: 0 }],
])('the layout "%s" has these buttons', (layout, buttons) => {
  expect(countButtons(layout)).toEqual(buttons)
})

/** Creates XSETTINGS data with a number, a colour and a string, each padded to four bytes. */
function writeSettings(little: boolean): Buffer {
  const number = (value: number, bytes: number) => {
    const data = Buffer.alloc(bytes)
    if (little) data.writeUIntLE(value, 0, bytes)
    else data.writeUIntBE(value, 0, bytes)
    return data
  }
  // `-length & 3` is the number of bytes missing to a multiple of four: 1 for the seven letters of
  // `Xft/DPI`, 3 for the nine of `Gtk/Shade`.
  const text = (value: string) => Buffer.concat([Buffer.from(value), Buffer.alloc(-value.length & 3)])
  const head = (type: number, name: string) => [
    Buffer.from([type, 0]),
    number(name.length, 2),
    text(name),
    number(7, 4),
  ]
  // The wanted string comes last, so a wrong step over the number (4 bytes) or the colour (8
  // bytes) would make the search miss it.
  return Buffer.concat([
    Buffer.from([little ? 0 : 1, 0, 0, 0]),
    number(3, 4),
    number(3, 4),
    ...head(0, 'Xft/DPI'),
    number(98304, 4),
    ...head(2, 'Gtk/Shade'),
    Buffer.alloc(8, 255),
    ...head(1, 'Gtk/DecorationLayout'),
    number(6, 4),
    text(':close'),
  ])
}

test.each([true, false])('finds a string after settings of other types, little-endian: %s', little => {
  expect(readDesktopSetting(writeSettings(little), 'Gtk/DecorationLayout')).toBe(':close')
  expect(readDesktopSetting(writeSettings(little), 'Net/ThemeName')).toBeNull()
})
