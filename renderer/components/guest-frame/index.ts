export { GuestFrame } from './GuestFrame'
