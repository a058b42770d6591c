import { TELL_LINE } from '@shared/terminals/blocks/prompt-submission.ts'

/** How many keys are remembered that a running program may not have read. The shell gets them when the program ends. */
const MAX_AHEAD = 1000
const PASTED = /\x1b\[200~([^]*?)\x1b\[201~/
const PASTE_BORDER = /\x1b\[20[01]~/g
/** Matches keys that type no character, such as an arrow, and reports of the mouse. */
const OTHER_KEY = /\x1b(?:\[[\d;<?]*[ -/]*[@-~]|O.|[^])?/g

export const toBytes = (text: string) => Buffer.from(text).toString('latin1')
const toText = (bytes: string) => Buffer.from(bytes, 'latin1').toString()
/** The form in which the terminal shows keys that no program reads. */
const asShown = (keys: string) => keys.replaceAll('\r', '\r\n')

/** The keys that were typed into a shell's terminal, as far as the shell may not have run them yet. One character for each byte. */
export class TypedKeys {
  /** True if keys were typed since the last prompt. The output that follows shows these keys, and isn't printed by a program. */
  isTyped = false
  /** False after a key that changes the line in an unknown way, such as Tab, which completes a word. */
  areKnown = true
  /** Keys that were typed while a command was running, and that the command may not have read. */
  ahead = ''
  /** True while the shell is asked which of the keys it has at its prompt. */
  isAsked = false
  /** Keys that were typed at the prompt. */
  private atPrompt = ''
  /** The keys in `ahead`, as the terminal had shown them when the last command ended. */
  private shownAtEnd = ''

  note(data: string, isAtPrompt: boolean): void {
    this.isTyped = true
    const line = isAtPrompt ? 'atPrompt' : 'ahead'
    for (const [index, part] of data.replace(TELL_LINE, '').split(PASTED).entries()) {
      if (index % 2) {
        // A paste of several lines stays at the prompt, and none of them is run.
        this[line] += toBytes(part.replace(/\r\n?/g, '\n'))
        continue
      }
      const keys = part.replace(PASTE_BORDER, '').replace(OTHER_KEY, '\x1b')
      for (const letter of toBytes(keys)) {
        if (letter === '\r') this[line] += letter
        else if (letter < ' ') {
          this.forget()
          this.areKnown = false
        } else if (letter === '\x7f') this[line] = this[line].slice(0, -1)
        else this[line] += letter
      }
    }
    this.ahead = this.ahead.slice(-MAX_AHEAD)
  }
  forget(): void {
    this.ahead = this.atPrompt = ''
    this.isAsked = false
  }

  get firstLine(): string {
    return this.areKnown ? toText(this.atPrompt.split('\r')[0]!) : ''
  }
  /** The line at the prompt, as far as it was typed. Null if it was completed by Enter. */
  get line(): string | null {
    return this.atPrompt.includes('\r') ? null : toText(this.atPrompt)
  }
  /** True if the shell may have a part of a line that was typed before its prompt. It runs complete lines at once. */
  get mayBeUnread(): boolean {
    return this.ahead !== '' && !this.ahead.includes('\r')
  }

  /** Called when a command has ended. */
  noteEnd(): void {
    this.shownAtEnd = asShown(this.ahead)
  }
  /** Tells if the terminal showed these keys last when the last command ended, so that they are in its output. */
  wereShownAtEnd(keys: string): boolean {
    return this.shownAtEnd.endsWith(keys)
  }
  /** Called when the shell begins a prompt. `isAgain` is true if it has run nothing since the last one. */
  beginPrompt(isAgain: boolean): void {
    this.isTyped = this.isAsked = false
    this.areKnown = true
    // Forgets typed lines that the shell neither ran nor kept, such as one with a mistake.
    if (isAgain) this.atPrompt = this.atPrompt.slice(this.atPrompt.lastIndexOf('\r') + 1)
  }
  /**
   * Called when the shell reports the text at its prompt. Of a command with several lines, bash and zsh report only the last one.
   * Then the whole command is returned.
   */
  takeLine(text: string): string | null {
    if (this.isAsked) {
      // The shell was asked for its line before these keys were typed, so its answer doesn't contain them.
      const since = this.atPrompt
      this.forget()
      this.atPrompt = toBytes(text) + since
      return null
    }
    const before = toText(this.atPrompt.slice(0, this.atPrompt.lastIndexOf('\r') + 1))
    this.forget()
    const [first = '', ...others] = before.trimStart().split('\r')
    if (first && this.areKnown && !text.startsWith(first)) return [first, ...others].join('\n') + text
    this.atPrompt = toBytes(text)
    return null
  }

  /**
   * Finds a command that was typed before the shell was ready for it. Returns the keys that the terminal has shown for it until
   * then; null if it wasn't typed ahead.
   */
  findAhead(command: string): string | null {
    // The keys before this line may have been read by the last program, such as the one that ended it.
    const at = this.atPrompt ? -1 : this.ahead.indexOf(`${toBytes(command)}\r`)
    if (at < 0) return null
    this.ahead = this.ahead.slice(at)
    return asShown(this.ahead)
  }
  /** Drops the line that the shell runs now. More lines may have been typed before it was ready, and it hasn't read these yet. */
  dropLine(): void {
    const keys = this.ahead + this.atPrompt
    this.forget()
    if (keys.includes('\r')) this.ahead = keys.slice(keys.indexOf('\r') + 1)
  }
}
