import { useEffect, useRef } from "react";

/** A stable ref that turns false on unmount, for work that must not act after the user has left. */
export function useIsMounted(): { readonly current: boolean } {
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return isMounted;
}
