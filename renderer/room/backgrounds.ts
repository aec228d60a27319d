import type { CSSProperties } from 'react'
import type { MessageKey } from '#shared/language/translate.ts'
import type { RoomAppearance } from '#shared/records/room-appearance.ts'

type BuiltIn = Exclude<RoomAppearance['background'], 'custom'>

interface Named {
  id: BuiltIn
  name: Extract<MessageKey, `background.${string}`>
}

export interface Place extends Named {
  /** The file name of its day picture. That of the night picture ends in "-night". */
  picture: string
}

export interface Colour extends Named {
  colours: [light: string, dark: string]
}

export const PLACES: Place[] = [
  { id: 'photo', name: 'background.quietCourtyard', picture: 'hanok-photo' },
  { id: 'illustration', name: 'background.illustratedHanok', picture: 'hanok-illustration' },
  { id: 'jeju-studio', name: 'background.jejuStudio', picture: 'jeju-studio' },
  { id: 'seaside-study', name: 'background.seasideStudy', picture: 'seaside-study' },
  { id: 'forest-cabin', name: 'background.forestCabin', picture: 'forest-cabin' },
  { id: 'city-office', name: 'background.cityOffice', picture: 'city-office' },
  { id: 'coworking', name: 'background.coworkingSpace', picture: 'coworking' },
  { id: 'rainy-cafe', name: 'background.rainyCafé', picture: 'rainy-cafe' },
  { id: 'old-library', name: 'background.oldLibrary', picture: 'old-library' },
]

export const COLOURS: Colour[] = [
  { id: 'plain', name: 'background.paper', colours: ['#eee8dc', '#28241e'] },
  { id: 'clay', name: 'background.clay', colours: ['#dac8bb', '#382c26'] },
  { id: 'sage', name: 'background.sage', colours: ['#c7d0c2', '#29342c'] },
  { id: 'mist', name: 'background.mist', colours: ['#c8d4d9', '#29343b'] },
  { id: 'lilac', name: 'background.lilac', colours: ['#d3cedc', '#342e3d'] },
  { id: 'forest', name: 'background.deepForest', colours: ['#46584e', '#1d2c24'] },
  { id: 'night', name: 'background.inkNight', colours: ['#303c50', '#1d2636'] },
]

/** Only URLs: a picture is loaded when it is first shown. */
const files = import.meta.glob<string>('../assets/rooms/**/*.jpg', {
  eager: true,
  query: '?url',
  import: 'default',
})

export interface Views {
  day: string
  night: string
}

export const pictureOf = ({ picture }: Place): Views => views(picture)

/** The same pictures in thumbnail size. */
export const thumbnailOf = ({ picture }: Place): Views => views(`small/${picture}`)

const views = (path: string): Views => ({
  day: files[`../assets/rooms/${path}.jpg`]!,
  night: files[`../assets/rooms/${path}-night.jpg`]!,
})

export const colourOf = ({ colours: [light, dark] }: Colour): string => `light-dark(${light}, ${dark})`

/** The day and the night picture as CSS variables. The browser loads only the one in use. */
export const viewStyle = ({ day, night }: Views) =>
  ({ '--day': `url("${day}")`, '--night': `url("${night}")` }) as CSSProperties
