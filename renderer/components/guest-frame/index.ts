export { GuestFrame, type GuestFrameProps } from './GuestFrame'
