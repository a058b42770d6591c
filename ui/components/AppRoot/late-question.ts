const DIALOGS = '[role="dialog"], [role="alertdialog"]'
const LOOK_MS = 150

/**
 * For a question that takes its time to find out what it must say: who opens something else meanwhile, such as a new task,
 * finishes that first. Gives what to wait for.
 */
export function noteOpenDialogs(): () => Promise<void> {
  const before = new Set(document.querySelectorAll(DIALOGS))
  const isInNewOne = () => {
    const dialog = document.activeElement?.closest(DIALOGS)
    return !!dialog && !before.has(dialog)
  }
  return async () => {
    while (isInNewOne()) await new Promise(done => setTimeout(done, LOOK_MS))
  }
}
