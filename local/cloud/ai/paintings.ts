// Replaces an image model with the app's painted rooms.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { check, filledText, members, text } from './input.ts'

const FOLDER = join(import.meta.dirname, '../../../renderer/assets/rooms')

const ROOMS: [room: string, words: RegExp][] = [
  ['rainy-cafe', /카페|비 오|비가|빗소리|caf[eé]|rain/i],
  ['seaside-study', /바다|해변|\bsea|beach|ocean/i],
  ['forest-cabin', /숲|오두막|forest|cabin/i],
  ['old-library', /도서관|서재|library/i],
  ['jeju-studio', /제주|jeju/i],
  ['city-office', /도시|사무실|city|office/i],
  ['coworking', /공유|함께|cowork/i],
]

/** The file of the room that fits a description best. */
export function chooseRoom(input: unknown): string {
  const { purpose, time, style, mood } = members(input, ['purpose', 'time', 'style', 'mood'])
  check(style === 'photo' || style === 'illustration')
  const words = `${filledText(purpose, 200)} ${text(mood, 600)}`
  const room = ROOMS.find(([, pattern]) => pattern.test(words))?.[0] ?? `hanok-${style}`
  const night = /저녁|밤|새벽|evening|night|dawn/i.test(filledText(time, 100))
  return `${room}${night ? '-night' : ''}.jpg`
}

/** The room as a data URL. A JPEG comment contains the request's id, so that no two results have the same bytes. */
export function painting(file: string, id: string): string {
  const jpeg = readFileSync(join(FOLDER, file))
  const comment = Buffer.concat([Buffer.from([0xff, 0xfe, 0, id.length + 2]), Buffer.from(id)])
  // After the first segment, which must follow the start marker.
  const at = 4 + jpeg.readUInt16BE(4)
  const marked = Buffer.concat([jpeg.subarray(0, at), comment, jpeg.subarray(at)])
  return `data:image/jpeg;base64,${marked.toString('base64')}`
}
