import { contextBridge } from 'electron'

contextBridge.exposeInMainWorld('orvanel', {})
