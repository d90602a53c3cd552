/**
 * Tells the user why quarterly figures are absent, as fixed text without props.
 */
export const NoQuarterNote = () => (
  <p className="text-soft">
    No quarterly figures: this company reports yearly, or in another currency than US dollars.
  </p>
);
