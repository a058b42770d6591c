import { expect, test } from 'vitest'
import { BackendFrameReader, encodeEvent } from './backend-frames.ts'

test('lines and binary data arrive complete, wherever the stream is split', () => {
  const data = Buffer.from('{"bytes":3}\n\r\u0000é')
  const parts = ['{"id":"é"}\n', ...encodeEvent('output', { offset: 1, data }), ...encodeEvent('tick', null)]
  const empty = encodeEvent('output', { data: new Uint8Array() })
  const stream = Buffer.concat([...parts, ...empty, '{"last":1}'].map(part => Buffer.from(part)))
  for (let cut = 0; cut <= stream.length; cut++) {
    const frames: unknown[] = []
    const reader = new BackendFrameReader((line, bytes) => frames.push([line, bytes && Buffer.from(bytes)]))
    for (const part of [stream.subarray(0, cut), stream.subarray(cut)]) reader.push(part)
    reader.end()
    expect(frames).toEqual([
      ['{"id":"é"}', undefined],
      [`{"bytes":${data.length},"type":"event","event":"output","payload":{"offset":1}}`, data],
      ['{"type":"event","event":"tick","payload":null}', undefined],
      ['{"bytes":0,"type":"event","event":"output","payload":{}}', Buffer.alloc(0)],
      ['{"last":1}', undefined],
    ])
  }
})
