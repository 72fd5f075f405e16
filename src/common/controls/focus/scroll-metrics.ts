/** Where a scrolling element stands, in pixels. */
export interface ScrollMetrics {
  readonly scrollTop: number;
  readonly scrollHeight: number;
  readonly clientHeight: number;
}

/** Within this distance of an end its next page is asked. */
export const PAGE_DISTANCE = 400;

export const metricsOf = ({ scrollTop, scrollHeight, clientHeight }: Element): ScrollMetrics => ({
  scrollTop,
  scrollHeight,
  clientHeight,
});

/** The scroll top at which the content's foot stands at the viewport's. */
export const endScrollTop = ({ scrollHeight, clientHeight }: ScrollMetrics): number =>
  Math.max(0, scrollHeight - clientHeight);

export const distanceFromEnd = (metrics: ScrollMetrics): number =>
  Math.max(0, metrics.scrollHeight - metrics.clientHeight - metrics.scrollTop);

export const nearsTop = ({ scrollTop }: ScrollMetrics): boolean => scrollTop <= PAGE_DISTANCE;

export const nearsEnd = (metrics: ScrollMetrics): boolean => distanceFromEnd(metrics) <= PAGE_DISTANCE;
