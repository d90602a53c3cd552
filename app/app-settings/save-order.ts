interface PendingSave {
  /** True if a save that started later has already been written. */
  isOvertaken: () => boolean;
  markWritten: () => void;
}

/**
 * Orders saves by when they started, not by when they finish: a slow connection test must not undo
 * a choice made while it ran. Returns the function that starts a save.
 */
export function createSaveOrder(): () => PendingSave {
  let lastBegun = 0;
  let lastWritten = 0;
  return () => {
    const turn = (lastBegun += 1);
    return {
      isOvertaken: () => lastWritten > turn,
      markWritten: () => void (lastWritten = turn),
    };
  };
}
