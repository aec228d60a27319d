import { useEffect, useState } from 'react'
import { useWrite } from '../ui/use-write.ts'

interface DeviceSetting<Value> {
  get(): Promise<Value>
  set(value: Value): Promise<Value>
}

/** A setting of this device, read again whenever `active` turns true. `unreadable` is the error when that fails. */
export function useDeviceSetting<Value>(setting: DeviceSetting<Value>, active: boolean, unreadable: string) {
  const [value, setValue] = useState<Value | null>(null)
  const { busy, error, write, fail } = useWrite()

  useEffect(() => {
    if (!active) return
    fail('')
    setting.get().then(setValue, () => fail(unreadable))
  }, [setting, active, unreadable, fail])

  function choose(choice: Value) {
    if (choice !== value) write(async () => setValue(await setting.set(choice)))
  }
  return { value, busy, error, choose }
}
