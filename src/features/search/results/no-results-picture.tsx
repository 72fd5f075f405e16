/*
 * Draws a decorative picture for an empty search result, hidden from screen readers. One path
 * serves three times: as the peel's fill, as the clip that keeps light, shadow and spot inside it,
 * and as the outline drawn over them. SVG paints in document order, so moving an element changes
 * what covers what.
 */
import { useId } from "react";
import styles from "./no-results-picture.module.css";

/** The banana, standing up. */
const PEEL = "M83 22C60 37 46 62 50 90c4 25 27 45 57 46l7-9C95 122 83 108 81 88c-2-22 3-42 12-59l-3-9z";

/** A banana for whoever has found nothing. */
export function NoResultsPicture() {
  // Ids hold for the whole document, and the clip is found by its id. A fixed one would clash if
  // two pictures were on the page at once; useId gives each its own.
  const outline = useId();
  return (
    <svg aria-hidden="true" width="160" height="160" viewBox="0 0 160 160" className={styles.picture}>
      <g className={styles.rings}>
        <circle cx="80" cy="83" r="70" />
        <circle cx="80" cy="83" r="39.5" />
      </g>
      <g className={styles.sparkles}>
        <circle cx="25.7" cy="104" r="2.6" />
        <path d="M40 113v10M35 118h10" />
        <path d="M112 27v5M112 38v5M104 35h5M115 35h5" />
      </g>
      <clipPath id={outline}>
        <path d={PEEL} />
      </clipPath>
      <path d={PEEL} className={styles.peel} />
      <g clipPath={`url(#${outline})`}>
        <path d="M56 10h50v62c-8-13-22-22-50-23z" className={styles.lit} />
        <circle cx="72" cy="37.5" r="5" className={styles.peel} />
        <circle cx="67" cy="50" r="6.5" className={styles.peel} />
        <path d="M84 96c6 14 16 24 34 28v16H96c-10-8-16-24-12-44z" className={styles.lit} />
        <path
          d="M54 62c2-8 5-14 9-19l3 2c-4 5-7 11-8 18zM62 110c5 7 11 12 18 15l-1 4c-8-3-15-9-20-16z"
          className={styles.shine}
        />
        <path d="M84 26C70 44 64 66 69 90c4 20 18 34 40 40" className={styles.ridge} />
        <ellipse cx="64.5" cy="79" rx="7.5" ry="12.5" transform="rotate(-8 64.5 79)" className={styles.spot} />
      </g>
      <path d={PEEL} className={styles.outline} />
      <path d="M81 23l3-9 8 1 2 14zM105 136l9-10 5 4-5 9z" className={styles.cap} />
    </svg>
  );
}
