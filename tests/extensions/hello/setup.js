import { call } from './orvo.js'
await call('beginSetup')
field.onchange = async () => {
  await call('setup.stageValues', { scope: 'global', values: { name: field.value } })
  text.textContent = (await call('setup.setReady', { ready: field.value !== '' })).ready
    ? 'ready'
    : 'A name, please'
}
