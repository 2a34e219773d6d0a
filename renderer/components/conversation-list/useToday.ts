import { useEffect, useState } from 'react'

const startOfDay = () => new Date().setHours(0, 0, 0, 0)

/** The beginning of the user's day; a list that is left open over night moves on with it. */
export function useToday(): number {
  const [today, setToday] = useState(startOfDay)
  useEffect(() => {
    const tomorrow = new Date(today)
    tomorrow.setDate(tomorrow.getDate() + 1)
    const timer = setTimeout(() => setToday(startOfDay()), tomorrow.getTime() - Date.now() + 1000)
    return () => clearTimeout(timer)
  }, [today])
  return today
}
