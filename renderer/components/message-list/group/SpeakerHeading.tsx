/** Who speaks, for screen readers: many don't name an article, and people go from message to message by headings. */
export const SpeakerHeading = ({ name }: { name: string }) => (
  <div className="relative">
    <div
      role="heading"
      aria-level={1}
      data-ui="chat.speaker"
      // Above the text: on its height Orca would take both for one line, and leave out the text.
      className="sr-only bottom-3 select-none"
    >
      {name}
    </div>
  </div>
)
