import createData from './client/create-orvo-data.js?raw'
import createStream from './client/create-orvo-stream.js?raw'

/** Source of the module that artifacts import. */
export const ORVO_DATA_CLIENT_SOURCE = `${[createData, createStream]
  .map(source => source.replace(/^export default /m, ''))
  .join('\n')}
const orvo = createOrvoData(globalThis, createOrvoStream)
globalThis.orvo = orvo
export const { collection, batch, files, onChange, clientId } = orvo
`
