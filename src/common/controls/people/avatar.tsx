import type { ReactNode } from "react";
import { classNames } from "../class-names.ts";
import styles from "./avatar.module.css";
import { type AvatarContent, AvatarFace, type AvatarShape } from "./avatar-face.tsx";
import {
  faceStyle,
  type StatusDotPlace,
  type StatusDotSize,
  shiftedCut,
  stackedFacesPlace,
  statusDotPlace,
} from "./face-geometry.ts";
import { StatusDot, type StatusPresence } from "./status-dot.tsx";

/** The status dot that an avatar carries. */
export interface StatusDotRequest {
  readonly presence: StatusPresence;
  readonly size: StatusDotSize;
}

interface AvatarBoxProps {
  readonly size: number;
  readonly statusDot: StatusDotRequest | undefined;
  /** Two faces lie over one another. */
  readonly holdsTwo?: boolean;
  readonly className: string | undefined;
  readonly children: (dot: StatusDotPlace | undefined) => ReactNode;
}

/** The box of an avatar, with its dot laid over the faces that are drawn for the dot's place. */
function AvatarBox({ size, statusDot, holdsTwo = false, className, children }: AvatarBoxProps) {
  const dot = statusDot && statusDotPlace(statusDot.size, size);
  return (
    <div style={faceStyle(size)} className={classNames(styles.avatar, (dot || holdsTwo) && styles.layered, className)}>
      {children(dot)}
      {statusDot && dot && (
        <div className={styles.placed} style={{ left: dot.left, top: dot.top }}>
          <StatusDot {...statusDot} />
        </div>
      )}
    </div>
  );
}

interface AvatarProps {
  readonly content: AvatarContent;
  readonly size: number;
  readonly shape: AvatarShape;
  readonly statusDot?: StatusDotRequest | undefined;
  readonly className?: string | undefined;
}

/** A face with an optional status dot, for which the face is cut away. */
export function Avatar({ content, size, shape, statusDot, className }: AvatarProps) {
  return (
    <AvatarBox size={size} statusDot={statusDot} className={className}>
      {(dot) => <AvatarFace content={content} size={size} shape={shape} cut={dot?.cut} />}
    </AvatarBox>
  );
}

interface RoomAvatarProps {
  readonly room: AvatarContent;
  /** Two members, the back one first, who stand for the room; or nobody. */
  readonly faces: readonly [] | readonly [AvatarContent, AvatarContent];
  readonly size: number;
  readonly statusDot?: StatusDotRequest | undefined;
  readonly className?: string | undefined;
}

/** A room's own face, or two of its members' laid over one another. */
export function RoomAvatar({ room, faces, size, statusDot, className }: RoomAvatarProps) {
  const [back, front] = faces;
  const { face, backCut } = stackedFacesPlace(size);
  return (
    <AvatarBox size={size} statusDot={statusDot} holdsTwo={faces.length > 0} className={className}>
      {(dot) =>
        back && front ? (
          <>
            <div className={styles.back}>
              <AvatarFace content={back} size={face} shape="Circle" cut={backCut} />
            </div>
            <div className={styles.front}>
              <AvatarFace content={front} size={face} shape="Circle" cut={dot && shiftedCut(dot.cut, size - face)} />
            </div>
          </>
        ) : (
          <AvatarFace content={room} size={size} shape="Circle" cut={dot?.cut} />
        )
      }
    </AvatarBox>
  );
}
