import { APP_VERSION } from '@shared/version.ts'
import { LineSplitter, type InvokeFrame } from '@shared/backend-frames.ts'

// Nothing but frames may reach standard output.
console.log = console.error

const lines = new LineSplitter(line => {
  if (!line.trim()) return
  const { id, name } = JSON.parse(line) as InvokeFrame
  const reply =
    name === 'health_check'
      ? { result: { ok: true, appVersion: APP_VERSION } }
      : { error: `Unknown command: ${name}` }
  process.stdout.write(`${JSON.stringify({ id, ...reply })}\n`)
})
process.stdin.on('data', chunk => lines.push(chunk))
process.stdin.on('end', () => process.exit(0))
